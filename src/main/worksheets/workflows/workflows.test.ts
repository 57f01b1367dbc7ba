/*
 * Checks which workflows the runner refuses, what a run does to the stored failures, and how the
 * failure list is filtered and paged. All tests share one database, and only the failures are
 * emptied between them. The duplicate test leaves its rows behind, so a test that needs a workflow
 * to run must stand before it.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { type WorkflowResult, workflowSuccessResult } from '../../../shared/worksheets/workflows.ts'
import { listLookupFailures } from './failures.ts'
import type { WorkflowRegistryEntry } from './registry.ts'
import { runRegisteredWorkflow, runWorkflow } from './runner.ts'

const business = await openBusiness()
const { db } = business
after(() => business.close())
beforeEach(() => db.exec('DELETE FROM lookup_failures'))

const reasons = () => listLookupFailures(db, { workflow: '试算' }).rows.map((row) => row.reason)

function trial(result: WorkflowResult): WorkflowRegistryEntry {
  return { key: 'trial', name: '试算', module: '测试', status: 'ready', run: async () => result }
}

test('only a ready workflow runs', async () => {
  // The entry has no `blockedReason`, so the default message is expected.
  const registry = [{ key: 'later', name: '试算', module: '测试', status: 'blocked' }] as const
  await assert.rejects(runRegisteredWorkflow(registry, 'trial', {}), {
    message: '未找到工作流：trial',
  })
  await assert.rejects(runRegisteredWorkflow(registry, 'later', {}), {
    message: '试算 规则未完成，暂不允许执行',
  })
})

test('a finished run leaves its own warnings in place of the former ones', async () => {
  const result = await runWorkflow(trial(workflowSuccessResult('试算', 2, [], ['甲', '乙'])), {})
  assert.deepEqual(result, {
    workflowKey: 'trial',
    workflowName: '试算',
    ok: true,
    affectedRows: 2,
    messages: ['试算 执行完成，影响 2 行'],
    warnings: ['甲', '乙'],
  })
  // The warnings were stored in the order 甲, 乙, and the list shows the newest first.
  assert.deepEqual(reasons(), ['乙', '甲'])

  // The empty review object marks the result as paused, so 丙 must not appear and the two former
  // warnings must stay.
  const paused = { ...result, warnings: ['丙'], payrollWriteReview: {} }
  await runWorkflow(trial(paused), {})
  assert.deepEqual(reasons(), ['乙', '甲'])

  // The run failed with nothing but a blank message, so a general reason is stored in its place.
  const failed = { ok: false, affectedRows: 0, messages: [' '], warnings: [] }
  await runWorkflow(trial(failed), {})
  assert.deepEqual(reasons(), ['试算 执行失败，未返回明细原因'])

  // A success without warnings clears the list.
  await runWorkflow(trial(workflowSuccessResult('试算', 0)), {})
  assert.deepEqual(reasons(), [])
})

test('duplicated identity numbers stop every workflow', async () => {
  // The unique index would refuse the second of the two equal rows.
  db.exec('DROP INDEX uniq_在职工资_证件号码_工资批次编码')
  const insert = `INSERT INTO 在职工资 (证件号码, 工资批次编码) VALUES ('110101190001010011', '001')`
  db.exec(`${insert}; ${insert}`)
  await assert.rejects(runWorkflow(trial(workflowSuccessResult('试算', 0)), {}), {
    message:
      '已暂停执行「试算」：检测到身份证/唯一键重复数据，请先清理后再运行关键流程。示例：在职工资.证件号码 110101190001010011(2)',
  })
})

test('failures are listed by page, newest first', () => {
  for (const reason of ['甲一', '甲二', '乙'])
    db.run(
      `INSERT INTO lookup_failures (workflow, worksheet, reason) VALUES ('试算', '工作流', ?)`,
      [reason],
    )
  // `total` counts all matches, not just the page. A limit of 0 still gives one row, and an offset
  // of -1 starts at the first row. The last case matches the workflow but not the worksheet, so it
  // finds nothing.
  const cases: [query: object, total: number, reasons: string[]][] = [
    [{}, 3, ['乙', '甲二', '甲一']],
    [{ search: '甲' }, 2, ['甲二', '甲一']],
    [{ limit: 0 }, 3, ['乙']],
    [{ limit: 1000, offset: -1 }, 3, ['乙', '甲二', '甲一']],
    [{ limit: 1, offset: 1 }, 3, ['甲二']],
    [{ workflow: '试算', worksheet: '在职工资' }, 0, []],
  ]
  for (const [query, total, expected] of cases) {
    const page = listLookupFailures(db, query)
    assert.equal(page.total, total)
    assert.deepEqual(
      page.rows.map((row) => row.reason),
      expected,
    )
  }
  // The rows were inserted without an identity number, which is read back as an empty string.
  assert.equal(listLookupFailures(db, {}).rows[0]?.idCard, '')
})
