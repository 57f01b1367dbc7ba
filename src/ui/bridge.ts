import { fromWire, toWire } from '../shared/app/wire.ts'
import { IPC_POLICIES } from '../shared/requests/index.ts'
import { createBridge } from './bridge-objects.ts'
import { countRequest } from './kit/index.ts'

declare global {
  /** Set by the shell before any script of the page runs. */
  var startArguments: readonly string[] | undefined
}

export type { SalaryApi } from './bridge-objects.ts'

/** The pages' only way to the core. */
export const { salaryApi, api } = createBridge(
  {
    request(channel, values) {
      const answer = send(channel, values)
      return IPC_POLICIES.get(channel)?.isOutsideOperations ? answer : countRequest(answer)
    },
    subscribe(event, callback) {
      const listener = (message: Event) => callback((message as CustomEvent).detail)
      addEventListener(`core:${event}`, listener)
      return () => removeEventListener(`core:${event}`, listener)
    },
  },
  globalThis.startArguments ?? [],
)

Object.assign(globalThis, { salaryApi, api })

/** Images load from `safe-file:` addresses as they are; frames and `fetch` need this one. */
export function safeFileSource(address: string) {
  return address.replace(/^safe-file:\/\//, '/safe-file/')
}

async function send(channel: string, values: unknown[]) {
  const response = await fetch('/request', { method: 'POST', body: toWire([channel, ...values]) })
  if (response.status === 413) throw new Error('内容太多，无法一次显示。请缩小范围后重试')
  const answer = fromWire(await response.text()) as { value?: unknown; error?: string }
  if (answer.error !== undefined) throw new Error(answer.error)
  return answer.value
}
