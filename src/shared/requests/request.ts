import type { Permission } from '../app/permissions.ts'

export interface IpcPolicy {
  readonly module: 'payroll' | 'reimbursement' | 'core' | 'automation'
  readonly action: string
  /** Absent: the request needs no permission and may be made before login. */
  readonly permission?: Permission
  readonly audit?: boolean
  /**
   * May last long: it runs beside a month close and holds none up. What it reads and writes of the
   * business data goes through `runBriefly`.
   */
  readonly isOutsideOperations?: boolean
  /** An embedded view's pictures, input and scripts are no business of the log, nor are their failures. */
  readonly isUnlogged?: boolean
  readonly sensitiveLevel: 'sensitive' | 'internal' | 'restricted'
}

// biome-ignore lint/suspicious/noExplicitAny: any signature of a request must fit here
type Signature = (...values: any[]) => unknown

/**
 * One request the pages can make of the core: `Method` is what a page calls, `Handler` what the
 * core answers with. They differ only where `toArguments` reshapes what the page gave.
 */
export interface RequestDefinition<
  Method extends Signature = Signature,
  Handler extends Signature = Signature,
> {
  readonly channel: string
  readonly policy: IpcPolicy
  readonly toArguments?: (...values: Parameters<Method>) => Parameters<Handler>
  /** Carries the two signatures for the type checker only. */
  readonly signatures?: { method: Method; handler: Handler }
}

export function request<Method extends Signature, Handler extends Signature = Method>(
  channel: string,
  policy: Omit<IpcPolicy, 'action'> & { action?: string },
  toArguments?: (...values: Parameters<Method>) => Parameters<Handler>,
): RequestDefinition<Method, Handler> {
  const action = policy.action ?? channel.replace(/^reimbursement:/, '')
  return { channel, policy: { ...policy, action }, toArguments }
}

export type MethodOf<Definition> =
  Definition extends RequestDefinition<infer Method, Signature>
    ? (...values: Parameters<Method>) => Promise<Awaited<ReturnType<Method>>>
    : never

export type HandlerOf<Definition> =
  Definition extends RequestDefinition<Signature, infer Handler>
    ? (
        ...values: Parameters<Handler>
      ) => ReturnType<Handler> | Promise<Awaited<ReturnType<Handler>>>
    : never
