/** What the sync costs with ten years of 400 people, beside what it costs with one month of them. */

import assert from 'node:assert/strict'
import { statSync } from 'node:fs'
import { transact } from '../../src/main/app/database/index.ts'
import { checkUnifiedSyncOnStartup } from '../../src/main/sync/startup.ts'
import { startTestCore, type TestCore } from '../../tests/support/core.ts'
import { storeSealedMonths } from '../../tests/support/history.ts'
import { closeMonth, generateMonth, prepareMonth } from '../../tests/support/month.ts'
import { inventSchool } from '../../tests/support/school.ts'
import { TEN_YEARS, withDatabaseOf } from '../../tests/support/ten-years.ts'
import { PAYDAY_PC, packagesIn, pairPcs, sync } from '../../tests/support/two-pcs.ts'
import { median, ratioOf, report, timeOf } from '../measure.ts'

const PEOPLE = 400

/**
 * The pairs are made one after the other, so the first sync of one does not disturb the time
 * printed for the other.
 */
const young = await pairWithHistory(1)
const old = await pairWithHistory(120)

const idleRuns = await ratioOf(
  () => sync(old.p),
  () => sync(young.p),
  9,
)
report('run with nothing to send: ten years / one month', idleRuns, 3)
const closeBytes = (await bytesAfterClose(old)) / (await bytesAfterClose(young))
report('package after a month close: ten years / one month', closeBytes, 1.5)
/**
 * Ten times the rows may take up to twelve times as long. Both measurements use the young pair,
 * the larger one first.
 */
const receiving = (await timeReceiving(young, 5000)) / (await timeReceiving(young, 500))
report('receiving changed salary rows: 5,000 / 500', receiving, 12)

// The cores stop before withDatabaseOf opens their databases in this process, the same order as in
// pairWithHistory.
await Promise.all([old.p, old.q, young.p, young.q].map((pc) => pc.stop()))
const checks = (await timeStartupCheck(old.p)) / (await timeStartupCheck(young.p))
report('start-up check: ten years / one month', checks, 3)

type Pair = Awaited<ReturnType<typeof pairWithHistory>>

/**
 * Stores the sealed months while p is stopped, then restarts it and prepares the month that
 * bytesAfterClose will close. Only p gets the history; q starts without it and receives it through
 * the first sync.
 */
async function pairWithHistory(monthCount: number) {
  const periods = TEN_YEARS.slice(0, monthCount)
  const [p, q] = await Promise.all([startTestCore(PAYDAY_PC), startTestCore(PAYDAY_PC)])
  await p.stop()
  await withDatabaseOf(p, () => transact((db) => storeSealedMonths(db, PEOPLE, periods)))
  await p.restart()
  const input = await prepareMonth(p, { school: inventSchool(PEOPLE) })
  await q.login()

  // The time covers pairPcs alone, the making and importing of the first package, and not the
  // preparation of the data.
  const startedAt = performance.now()
  const folder = await pairPcs(p, q)
  const seconds = ((performance.now() - startedAt) / 1000).toFixed(1)
  const size = megabytes(statSync(packagesIn(p.root)[0]).size)
  const peaks = await Promise.all([p.peakMemoryBytes(), q.peakMemoryBytes()])
  console.log(
    `First sync of ${monthCount} months: ${size} MB, made and imported in ${seconds} s, peak memory ${peaks.map(megabytes).join(' and ')} MB`,
  )
  return { p, q, folder, input }
}

/**
 * Generates and closes the prepared month, then syncs p alone, and takes the size of the package
 * this leaves in the shared folder. It needs the input from pairWithHistory, and that month must
 * not have been closed yet.
 */
async function bytesAfterClose({ p, folder, input }: Pair): Promise<number> {
  await closeMonth(p, (await generateMonth(p, input)).run.id)
  await sync(p)
  return statSync(packagesIn(folder)[0]).size
}

/**
 * Changes rows on p, lets p send them untimed, and times only the sync of q that takes them in.
 * The school of 6,000 gives enough rows for the larger count.
 */
async function timeReceiving({ p, q }: Pair, rowCount: number): Promise<number> {
  await p.storeSchool(inventSchool(6000))
  const times: number[] = []
  for (let round = 0; round <= 3; round++) {
    // The round number is the new value, so every round really changes the chosen rows: 0, then 1,
    // 2 and 3. Writing the same value again would leave nothing to send.
    await p.sql(
      'UPDATE 在职工资 SET 交通费 = ? WHERE id IN (SELECT id FROM 在职工资 LIMIT ?)',
      round,
      rowCount,
    )
    const { sentChanges } = await sync(p)
    times.push(await timeOf(() => sync(q)))
    // Later rounds must send exactly the rows just updated. Round 0 is exempt, as it also carries
    // the newly stored school.
    assert.ok(round === 0 || sentChanges === rowCount)
  }
  // The first round brings the rows.
  return median(times.slice(1))
}

/**
 * Works on the database of a stopped core, inside this process, so neither the start of a core nor
 * any request is part of the time.
 */
function timeStartupCheck(pc: TestCore): Promise<number> {
  return withDatabaseOf(pc, async () => {
    const times: number[] = []
    for (let round = 0; round < 90; round++)
      times.push(await timeOf(() => transact(checkUnifiedSyncOnStartup)))
    // It takes a few milliseconds, and several times as long before its code is warm.
    return median(times.slice(-15))
  })
}

function megabytes(bytes: number): string {
  return (bytes / 1024 ** 2).toFixed(0)
}
