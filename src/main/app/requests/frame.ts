import {
  type HandlerOf,
  IPC_POLICIES,
  type IpcPolicy,
  type RequestDefinition,
} from '../../../shared/requests/index.ts'
import type { RequestSender } from '../../../shell/types.ts'
import { assertTrustedSender, requirePermission } from '../auth/index.ts'
import { getDatabase } from '../database/index.ts'
import { checkDevIsolatedCall } from '../development/index.ts'
import { writeAuditRecord } from '../log/index.ts'
import { assertBaselineComplete, BASELINE_GUARD_EXEMPT_CHANNELS } from './baseline.ts'
import { runInOperationScope } from './operations.ts'

type Handler = (...values: unknown[]) => unknown

const handlers = new Map<string, Handler>()

/** Answers a request of the pages; each channel has one handler for the life of the program. */
export function handle<Definition extends RequestDefinition>(
  { channel }: Definition,
  handler: HandlerOf<Definition>,
) {
  getIpcPolicy(channel)
  if (handlers.has(channel)) throw new Error(`接口重复注册：${channel}`)
  handlers.set(channel, handler as Handler)
}

export function listServedChannels(): string[] {
  return [...handlers.keys()]
}

/** The way of every request: who asks, may they, is the system free; then the handler. */
export async function answerRequest(
  sender: RequestSender,
  channel: string,
  values: unknown[],
): Promise<unknown> {
  const { module, action, audit, isOutsideOperations, isUnlogged } = await gateIpcCall(
    sender,
    channel,
  )
  checkDevIsolatedCall(channel, values)
  const handler = handlers.get(channel)
  if (!handler) throw new Error(`接口没有登记处理程序：${channel}`)

  if (isUnlogged) return handler(...values)

  if (audit) writeAuditRecord({ channel, module, action, args: values })
  try {
    const answer = () => handler(...values)
    const result = await (isOutsideOperations ? answer() : runInOperationScope(answer))
    if (audit) writeAuditRecord({ channel, module, action, success: true })
    return result
  } catch (error) {
    writeAuditRecord({ channel, module, action, success: false, error })
    // The record keeps what the user is told; support also needs to know why.
    if (error instanceof Error && error.cause) console.error(`[${channel}]`, error.cause)
    throw error
  }
}

function getIpcPolicy(channel: string): IpcPolicy {
  const policy = IPC_POLICIES.get(channel)
  if (!policy) throw new Error(`接口未配置权限策略：${channel}`)
  return policy
}

async function gateIpcCall(sender: RequestSender, channel: string): Promise<IpcPolicy> {
  assertTrustedSender(sender)
  checkDevIsolatedCall(channel)
  const policy = getIpcPolicy(channel)
  if (policy.permission) await requirePermission(policy.permission)
  if (!BASELINE_GUARD_EXEMPT_CHANNELS.has(channel)) assertBaselineComplete(await getDatabase())
  return policy
}
