import { AsyncLocalStorage } from 'node:async_hooks'
import { OTHER_WORK_RUNS, refusalDuring } from '../../../shared/app/busy.ts'

/** Other work is under way; the caller may simply try again later. */
export class OperationBusyError extends Error {
  override name = 'OperationBusyError'
}

/** One request or background job, together with everything it awaits or starts. */
interface OperationScope {
  isActive: boolean
}

const flow = new AsyncLocalStorage<OperationScope>()
const activeScopes = new Set<OperationScope>()
/** These end by themselves, so exclusive operations wait for them. */
const briefOperations = new Set<Promise<unknown>>()
let exclusive: { owner: OperationScope; label: string } | undefined

/** Refuses while an exclusive operation of another flow runs. */
export async function runInOperationScope<Result>(
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const current = flow.getStore()
  if (exclusive && exclusive.owner !== current)
    throw new OperationBusyError(refusalDuring(exclusive.label))
  if (current?.isActive) return work()

  const scope: OperationScope = { isActive: true }
  activeScopes.add(scope)
  try {
    return await flow.run(scope, work)
  } finally {
    scope.isActive = false
    activeScopes.delete(scope)
  }
}

/**
 * For whatever lasts long and needs the business data only for a moment: just `work` belongs to an
 * operation. It must start no exclusive one, which would wait for it.
 */
export async function runBriefly<Result>(work: () => Promise<Result>): Promise<Result> {
  const operation = runInOperationScope(work)
  briefOperations.add(operation)
  try {
    return await operation
  } finally {
    briefOperations.delete(operation)
  }
}

/** Ordinary work, be it only a page's poll, for which an exclusive operation would be refused. */
export function isAnsweringRequests(): boolean {
  return activeScopes.size > 0 && !exclusive
}

/** Starts only when nothing else runs, and keeps everything else out until it ends. */
export function runExclusiveOperation<Result>(
  label: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  return runInOperationScope(async () => {
    while (briefOperations.size) await Promise.allSettled(briefOperations)
    if (activeScopes.size !== 1) throw new OperationBusyError(OTHER_WORK_RUNS)
    if (exclusive) return work()

    const [owner] = activeScopes
    exclusive = { owner, label }
    try {
      return await work()
    } finally {
      exclusive = undefined
    }
  })
}
