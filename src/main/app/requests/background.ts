import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'
import { OperationBusyError, runBriefly } from './operations.ts'
import { trackRunningOperation } from './running.ts'

const RETRY_MS = 500

/** For work that outlives the request that starts it, and so must not count as part of that. */
export const outsideAnyRequest = AsyncLocalStorage.snapshot()

/** Writes as a request would, but waits for a sync or a month close where a request is refused. */
export async function runWhenFree<Result>(label: string, work: () => Promise<Result>) {
  while (true)
    try {
      return await runBriefly(() => trackRunningOperation(label, work))
    } catch (error) {
      if (!(error instanceof OperationBusyError)) throw error
      await wait(RETRY_MS)
    }
}
