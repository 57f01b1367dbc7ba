/**
 * The core runs an exclusive operation (month close, sync …) only while it answers nothing else,
 * and refuses everything else meanwhile. So the page lets its own requests finish first and holds
 * back what nobody waits for.
 */

import { refusalDuring, SYNC_LABEL } from '../../shared/app/busy.ts'
import { fromWire, toWire } from '../../shared/app/wire.ts'
import { messageOf } from '../../shared/text.ts'

type Method<Values extends unknown[], Answer> = (...values: Values) => Promise<Answer>

/** After this the core decides, and says what is in the way. */
const LONGEST_WAIT_MS = 15_000
const LOOK_AGAIN_MS = 20
const ASK_AGAIN_MS = 500

let unansweredRequests = 0
/** The user knows of none, and each ends by itself, however slow the PC is. */
let backgroundReads = 0
let exclusiveCalls = 0

/** The bridge counts every request here. */
export async function countRequest<Answer>(request: Promise<Answer>): Promise<Answer> {
  unansweredRequests += 1
  try {
    return await request
  } finally {
    unansweredRequests -= 1
  }
}

/** For operations that must run alone. */
export async function callExclusively<Values extends unknown[], Answer>(
  method: Method<Values, Answer>,
  ...values: Values
): Promise<Answer> {
  // What the user confirmed goes out, whatever changes on the page during the wait.
  const confirmed = plainCopy(values)
  const deadline = Date.now() + LONGEST_WAIT_MS
  exclusiveCalls += 1
  try {
    while (unansweredRequests > 0 && (backgroundReads > 0 || Date.now() < deadline))
      await pause(LOOK_AGAIN_MS)
    return await method(...confirmed)
  } finally {
    exclusiveCalls -= 1
  }
}

/**
 * For polls and other reads that can wait until an exclusive call or a sync has ended. However long
 * that takes: many pages would go on without the answer, as if there were nothing to read. `method`
 * itself must not call this: it and an exclusive call would wait for each other.
 */
export async function callInBackground<Values extends unknown[], Answer>(
  method: Method<Values, Answer>,
  ...values: Values
): Promise<Answer> {
  while (true) {
    while (exclusiveCalls > 0) await pause(LOOK_AGAIN_MS)
    backgroundReads += 1
    try {
      return await method(...values)
    } catch (error) {
      if (messageOf(error) !== refusalDuring(SYNC_LABEL)) throw error
    } finally {
      backgroundReads -= 1
    }
    await pause(ASK_AGAIN_MS)
  }
}

/** A copy without Vue's reactivity that later edits do not touch. */
function plainCopy<Value>(value: Value): Value {
  return fromWire(toWire(value)) as Value
}

function pause(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}
