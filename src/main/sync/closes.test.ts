/*
 * Plays a month's close on one PC against edits on the other, and checks what is left after the
 * conflicts are decided. The two paired PCs and the school are set up once and shared, and each
 * test goes on from the month and the amounts that the one before has left, so the order of the
 * tests matters. A typical test generates a run, lets both PCs diverge, syncs them, decides the
 * conflicts by table and compares the salary rows and the run's standing.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import {
  closeMonth,
  generateMonth,
  listRuns,
  prepareMonth,
  runPreprocess,
} from '../../../tests/support/month.ts'
import { selectRows } from '../../../tests/support/queries.ts'
import { inventSchool, type SchoolPerson } from '../../../tests/support/school.ts'
import { writeSourceFiles } from '../../../tests/support/source-files.ts'
import {
  assertInStep,
  listConflicts,
  PAYDAY_PC,
  pairPcs,
  sync,
} from '../../../tests/support/two-pcs.ts'
import type { SyncConflictChoice } from '../../shared/sync/conflicts.ts'

/**
 * The keys are table names for SQL, the values the worksheet ids that the requests expect.
 */
const WORKSHEETS = {
  在职工资: 'salary-active',
  退休工资: 'salary-retired',
  其他工资: 'salary-other',
}
const JANUARY = { year: 2026, month: 1 }

const [p, q] = await Promise.all(
  [1, 2].map(() => startTestCore({ ...PAYDAY_PC, now: '2025-12-10T09:00:00' })),
)
/** Two people in service, one retired and one survivor. */
const school = inventSchool(4, { year: 2025, month: 12 })
const [teacher, retiree, survivor, colleague] = school.people
await prepareMonth(p, { school })
await q.login()
await pairPcs(p, q)
after(() => Promise.all([p.stop(), q.stop()]))

async function edit(pc: TestCore, person: SchoolPerson, patch: Record<string, number>) {
  const { table, name } = person
  // The id is looked up on the PC that is edited, since ids do not travel and may differ between
  // the two.
  const [{ id }] = await pc.sql(`SELECT id FROM ${table} WHERE 姓名 = ?`, name)
  await pc.request('worksheet:update-record', WORKSHEETS[table], id, patch)
}

async function editAll(pc: TestCore, patch: Record<string, number>) {
  for (const [table, worksheetId] of Object.entries(WORKSHEETS))
    for (const { id } of await pc.sql(`SELECT id FROM ${table}`))
      await pc.request('worksheet:update-record', worksheetId, id, patch)
}

/** The month's run on P, which Q knows too. */
async function generate() {
  // The month comes from school.period, so a test that moves on has to set that first.
  const { salaryWorkbookPath, ...files } = writeSourceFiles(p.instance.importFolder, school)
  const input = { ...school.period, dataSourceMode: 'integrated', ...files } as const
  const { run } = await generateMonth(p, input)
  await assertInStep(p, q)
  return run.id
}

const newestRunOn = async (pc: TestCore) => (await listRuns(pc))[0]
const push = async (pc: TestCore) =>
  pc.request(
    'monthly-payroll:update-push-status',
    (await newestRunOn(pc)).id,
    'insurance',
    'success',
  )
/**
 * Gives close, outdated flag and insurance push as one triple, such as closed, false, success.
 */
async function standingOn(pc: TestCore) {
  const { archivedAt, isOutdated, insurancePushStatus } = await newestRunOn(pc)
  return [archivedAt ? 'closed' : 'open', isOutdated, insurancePushStatus]
}

async function decide(pc: TestCore, choices: Record<string, SyncConflictChoice>) {
  // One choice serves all conflicts of a table. A table missing from the choices yields undefined,
  // which is refused, so the choices also state which tables may be in conflict.
  for (const { id, tableName } of await listConflicts(pc))
    await pc.request('sync:resolve-conflict', id, choices[tableName])
  await assertInStep(p, q)
}

async function assertSalaries(expected: Record<string, unknown[][]>) {
  for (const table in expected) {
    // Reading P is enough, because decide has already checked that both PCs are in step.
    const sql = `SELECT 业务年度, 月份, 补发工资, 住房补贴, 实发合计 FROM ${table}`
    assert.deepEqual(await selectRows(p, sql), expected[table])
  }
}

test('who is edited while the other PC closes the month leaves it too, and gets his back pay once', async () => {
  await editAll(p, { 补发工资: 500 })
  const runId = await generate()
  await push(q)
  await closeMonth(p, runId)
  // Q still has December with back pay of 500, which the close on P has paid. The kept version
  // therefore moves to January with 0, but with its 700.
  await editAll(q, { 住房补贴: 700 })
  await sync(p)
  await sync(q)

  assert.deepEqual(await standingOn(q), ['closed', false, 'success'])
  for (const pc of [p, q]) await pc.setNow('2026-01-10T09:00:00')
  const { warnings } = await runPreprocess(q, { ...JANUARY, dataSourceMode: 'integrated' })
  // Until the conflicts are decided, both people in service still stand in December on Q.
  assert.match(warnings.join(), /在职工资2025年12月2行.*处理冲突/)
  await decide(q, {
    在职工资: 'keep-local',
    退休工资: 'take-peer',
    其他工资: 'keep-local',
    monthly_payroll_runs: 'keep-local',
  })
  assert.deepEqual(await standingOn(p), ['closed', false, 'success'])
  await assertSalaries({
    在职工资: [
      [2026, 1, 0, 700, 4785],
      [2026, 1, 0, 700, 6304.59],
    ],
    退休工资: [[2026, 1, 0, 200, 200]],
    其他工资: [[2026, 1, 0, 700, 700]],
  })
})

test('who is edited while the other PC cancels the close goes back too, with his back pay', async () => {
  school.period = JANUARY
  await editAll(p, { 补发工资: 500 })
  const runId = await generate()
  await push(q)
  await sync(q)
  await closeMonth(p, runId)
  await sync(p)
  await sync(q)
  // Only P lists the conflict, and Q has got the rows of the close.
  assert.deepEqual(await selectRows(q, 'SELECT MAX(is_outdated) FROM monthly_payroll_runs'), [[0]])
  // Q's version has the push but not the close. Taking it must not reopen the month, so the result
  // has both.
  await decide(p, { monthly_payroll_runs: 'take-peer' })
  assert.deepEqual(await standingOn(q), ['closed', false, 'success'])

  await p.request('monthly-payroll:cancel-month-close', runId)
  await push(q)
  // The teacher has no back pay in February, so he gets January's 500 back and keeps the 800.
  await edit(q, teacher, { 住房补贴: 800 })
  // This 300 was entered for February. The 500 that the cancelled close gives back is added to it,
  // which makes 800.
  await edit(q, retiree, { 补发工资: 300 })
  await sync(q)
  await sync(p)
  await sync(q)
  // Only P lists the conflicts. To correct the month by hand would lose what the close had cleared.
  await q.setNow('2026-02-10T09:00:00')
  const february = { year: 2026, month: 2, dataSourceMode: 'integrated' } as const
  assert.match((await runPreprocess(q, february)).warnings.join(), /处理冲突/)
  await q.setNow('2026-01-10T09:00:00')
  const choices = { 在职工资: 'take-peer', 退休工资: 'take-peer' } as const
  await decide(p, { ...choices, monthly_payroll_runs: 'take-peer' })
  assert.deepEqual(await standingOn(q), ['open', true, 'needs-repush'])
  // Less the tax of 15.00 and 18.37.
  await assertSalaries({
    在职工资: [
      [2026, 1, 500, 800, 5370],
      [2026, 1, 500, 700, 6786.22],
    ],
    // With what was entered for February.
    退休工资: [[2026, 1, 800, 200, 1000]],
    其他工资: [[2026, 1, 500, 700, 1200]],
  })
})

test('whom the close has paid gets no back pay again, though he was deleted since; the run stays', async () => {
  const runId = await generate()
  // Q no longer has the run when P closes it, so keeping Q's side would delete a closed month;
  // that choice is refused below.
  await q.request('monthly-payroll:delete-run', (await newestRunOn(q)).id)
  const [retired] = await q.sql('SELECT id FROM 退休工资')
  await q.request('worksheet:update-record', WORKSHEETS.退休工资, retired.id, { 住房补贴: 300 })
  await closeMonth(p, runId)
  const [{ id }] = await p.sql('SELECT id FROM 退休工资')
  // With the row gone on P, the version before its deletion shows that the close had moved it to
  // February. The 800 of back pay was paid by then, so Q's kept row gets 0.
  await p.request('worksheet:delete-record', WORKSHEETS.退休工资, id)
  await sync(p)
  await sync(q)
  const choices = { 退休工资: 'keep-local', monthly_payroll_runs: 'keep-local' } as const
  await assert.rejects(decide(q, choices), /已经月结.*“采用对端”/)
  // A conflict that was settled before the refusal is no longer listed, so this call handles just
  // what is still open.
  await decide(q, { ...choices, monthly_payroll_runs: 'take-peer' })
  await assertSalaries({ 退休工资: [[2026, 2, 0, 300, 300]] })
  assert.deepEqual(await standingOn(q), ['closed', false, 'not-pushed'])
})

test('back pay that is entered while the other PC closes the month is paid in the next one', async () => {
  for (const pc of [p, q]) await pc.setNow('2026-02-10T09:00:00')
  school.period = { year: 2026, month: 2 }
  await editAll(p, { 补发工资: 500 })
  // The close takes nothing off for the teacher, so the 700 entered later on Q is still due in
  // full.
  await edit(p, teacher, { 补发工资: 0 })
  await closeMonth(p, await generate())
  // Entered after the close, so it belongs to March. Q's 500 for the survivor is all paid, and
  // this 100 stands beside Q's 600.
  await edit(p, survivor, { 补发工资: 100 })
  await edit(q, teacher, { 补发工资: 700 })
  // The close has paid 500 of it, which leaves 300.1 for March.
  await edit(q, colleague, { 补发工资: 800.1 })
  // Less than the 500 already paid, so nothing is left and March keeps its 0.
  await edit(q, retiree, { 补发工资: 200 })
  await edit(q, survivor, { 住房补贴: 600 })
  await sync(p)
  await sync(q)
  await decide(q, {
    在职工资: 'keep-local',
    退休工资: 'keep-local',
    其他工资: 'keep-local',
    monthly_payroll_runs: 'take-peer',
  })
  await assertSalaries({
    在职工资: [
      [2026, 3, 700, 800, 5585],
      [2026, 3, 300.1, 700, 6604.69],
    ],
    退休工资: [[2026, 3, 0, 300, 300]],
    其他工资: [[2026, 3, 100, 600, 700]],
  })
})
