/*
 * Deletes rows through the worksheet functions, or logs snapshots by hand, then restores them and
 * checks the counts, the messages and the rows in the tables. The whole run shares one database,
 * which the hook before each test empties and refills, so a test can rely on ids 1 and 2 but not
 * on what an earlier test left. Most restores address the newest listed batch, so the order of
 * deletions within a test matters.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { clearWorksheet, deleteWorksheetRecords } from '../records/deletions.ts'
import { insertOperationBatch } from './batches.ts'
import { listRecycleBinBatches, restoreRecycleBinBatch } from './recycle-bin.ts'
import { logRecordSnapshots, logTableSnapshot } from './snapshots.ts'

const business = await openBusiness()
const { db, table } = business
after(() => business.close())
beforeEach(() =>
  db.exec(`
    DELETE FROM record_change_logs;
    DELETE FROM operation_batches;
    DELETE FROM 在职工资;
    DELETE FROM 退休工资;
    DELETE FROM 人事信息;
    DELETE FROM monthly_payroll_runs;
    INSERT INTO 在职工资 (id, 姓名, 业务年度, 月份) VALUES (1, '林一', 2025, 3), (2, '周二', 2025, 3);
    INSERT INTO 人事信息 (id, 姓名, 身份证号码, 人员状态)
    VALUES (1, '林一', '110101199001010011', '调出'), (2, '周二', '11010119850505002X', '调出');
    INSERT INTO monthly_payroll_runs (year, month) VALUES (2025, 3)`),
)

/**
 * A restore writes a batch too, but its log entries have the action 'restore' and are not listed,
 * so this still finds the deletion after a restore. With nothing listed it answers 0.
 */
const newestBatchId = () => listRecycleBinBatches(db)[0]?.id ?? 0

test('deleted rows come back once, as they were', async () => {
  const rows = table('SELECT * FROM 人事信息')
  await deleteWorksheetRecords('local-hr-info', [1, 2])
  const [batch] = listRecycleBinBatches(db)
  assert.deepEqual(
    [batch?.kind, batch?.targetName, batch?.reason, batch?.recordCount],
    ['worksheet.delete-records', '人事信息', '手动批量删除记录', 2],
  )

  const first = await restoreRecycleBinBatch(newestBatchId())
  assert.deepEqual([first.restoredRows, first.messages], [2, ['已恢复 2 行']])
  assert.deepEqual(table('SELECT * FROM 人事信息'), rows)

  // The edit would be lost if the second restore overwrote anything. Both ids are taken by now, so
  // the same batch gives 0 restored rows and 2 conflicts.
  db.run(`UPDATE 人事信息 SET 备注 = '新' WHERE id = 1`)
  const second = await restoreRecycleBinBatch(newestBatchId())
  assert.deepEqual(
    [second.restoredRows, second.conflictRows, second.messages[0]],
    [0, 2, '人事信息 原记录 1 已存在，未覆盖'],
  )
  assert.deepEqual(table('SELECT 备注 FROM 人事信息'), [['新'], [null]])
})

test('a person entered anew meanwhile is not overwritten or doubled', async () => {
  await deleteWorksheetRecords('local-hr-info', [1])
  // The new row gets another id than 1, as row 2 is still there. The id check of the restore
  // therefore passes, and the conflict has to come from a later step.
  db.run(`INSERT INTO 人事信息 (身份证号码) VALUES ('110101199001010011')`)
  const { conflictRows, messages } = await restoreRecycleBinBatch(newestBatchId())
  assert.deepEqual([conflictRows, messages], [1, ['人事信息 原记录 1 触发唯一约束，未恢复']])

  db.run(`UPDATE 在职工资 SET 证件号码 = '11010119850505002X', 工资批次编码 = '001' WHERE id = 2`)
  await deleteWorksheetRecords('salary-active', [2])
  // This is the same person and pay batch as the deleted row, only written differently: spaces and
  // a small x in the card number, and 1 instead of 001. It must still count as a conflict.
  db.run(`
    INSERT INTO 在职工资 (id, 业务年度, 月份, 证件号码, 工资批次编码)
    VALUES (3, 2025, 3, '110101 19850505 002x', '1')`)
  assert.equal((await restoreRecycleBinBatch(newestBatchId())).conflictRows, 1)
})

test('nobody comes back as active who has been entered as retired meanwhile', async () => {
  db.exec(`
    UPDATE 在职工资 SET 证件号码 = '110101199001010011' WHERE id = 1;
    UPDATE 在职工资 SET 证件号码 = '11010119850505002X' WHERE id = 2`)
  await deleteWorksheetRecords('salary-active', [1, 2])
  // Only one of the two deleted people is entered as retired, so the batch comes back in part: one
  // row restored, one conflict.
  db.run(`
    INSERT INTO 退休工资 (姓名, 证件号码, 业务年度, 月份)
    VALUES ('林一', '110101199001010011', 2025, 3)`)
  const { restoredRows, conflictRows, messages } = await restoreRecycleBinBatch(newestBatchId())
  assert.deepEqual(
    [restoredRows, conflictRows, messages],
    [1, 1, ['林一 已在「退休工资」中，在职工资的这一行没有恢复，以免两处都发工资']],
  )
})

test('salary rows only come back into their own month', async () => {
  await deleteWorksheetRecords('salary-active', [1])
  // The row left in the table moves to April, while the snapshot of row 1 still says March.
  db.exec('UPDATE 在职工资 SET 月份 = 4; UPDATE monthly_payroll_runs SET is_outdated = 0')
  await assert.rejects(restoreRecycleBinBatch(newestBatchId()), {
    message:
      '回收站工资快照是 2025年3月，当前三张工资表是 2025年4月，不能跨月恢复。请恢复对应月份的月结状态后再操作。',
  })
  // The month is checked before the restore gets a batch of its own, so a refused restore leaves
  // no trace in the operations.
  assert.deepEqual(table(`SELECT * FROM operation_batches WHERE kind LIKE 'recycle%'`), [])

  // Taken before the clearing, which adds a newer batch that would otherwise be the one found.
  const batchId = newestBatchId()
  // With the April row gone, nothing contradicts the March snapshot any more and the restore goes
  // through.
  await clearWorksheet('salary-active')
  // Reset here so that the 1 expected below can only come from the restore itself.
  db.exec('UPDATE monthly_payroll_runs SET is_outdated = 0')
  assert.equal((await restoreRecycleBinBatch(batchId)).restoredRows, 1)
  assert.deepEqual(table('SELECT is_outdated FROM monthly_payroll_runs'), [[1]])
})

test('only the installation that deleted rows restores them', async () => {
  await deleteWorksheetRecords('local-hr-info', [1])
  // Replaces the stamp that the deletion wrote, as if the batch came from elsewhere.
  db.run(`UPDATE operation_batches SET meta_json = '{"restoreOrigin":"another PC"}'`)
  await assert.rejects(restoreRecycleBinBatch(newestBatchId()), /请在执行删除的原实例恢复/)
})

test('what cannot be restored is counted and explained', async () => {
  const batchId = insertOperationBatch(db, { kind: 'system.wipe-all' })
  // The 15 rows of a table that does not exist and the empty snapshot make 16 skipped rows. The
  // last snapshot loses the field that its table lacks and comes back with its id alone. Each
  // skipped row has a message, but only 12 are kept.
  const rows = Array.from({ length: 15 }, (_, index) => ({ id: index + 1, 姓名: '吴三' }))
  const target = { batchId, action: 'wipe' as const }
  logRecordSnapshots(db, { ...target, tableName: '旧表', rows })
  logRecordSnapshots(db, { ...target, tableName: '人事信息', rows: [{}, { id: 9, 旧字段: 1 }] })
  const { skippedRows, restoredRows, messages } = await restoreRecycleBinBatch(batchId)
  assert.deepEqual([skippedRows, restoredRows, messages.length], [16, 1, 12])
  assert.ok(messages.includes('表 旧表 不存在，已跳过'))
})

test('the list holds the newest deletions, up to its limit, and nothing else', async () => {
  // One batch more than the default limit of 100. The snapshots are only logged and the table
  // keeps its rows, so each round finds something to log.
  for (let count = 0; count < 101; count++)
    logTableSnapshot(db, {
      batchId: insertOperationBatch(db, { kind: 'worksheet.clear' }),
      tableName: '人事信息',
      action: 'clear',
    })
  // The newest batch of all, but an 'update' snapshot is no deletion, so it must not raise the
  // count to 102.
  logTableSnapshot(db, {
    batchId: insertOperationBatch(db, { kind: 'monthly-payroll.archive-month' }),
    tableName: '人事信息',
    action: 'update',
  })
  // A missing, zero or unusable limit falls back to 100, 3.7 is cut to 3, and 1000 is capped at a
  // value above the 101 batches that exist.
  const lengths = [undefined, 0, Number.NaN, 3.7, 1000].map(
    (limit) => listRecycleBinBatches(db, limit).length,
  )
  assert.deepEqual(lengths, [100, 100, 100, 3, 101])
  // An unknown batch has no snapshots and is answered with a message, before the check of its
  // origin could throw.
  const emptyBatch = { batchId: 999, restoredRows: 0, skippedRows: 0, conflictRows: 0 }
  assert.deepEqual(await restoreRecycleBinBatch(999), {
    ...emptyBatch,
    failedRows: 0,
    messages: ['该批次没有可恢复的删除快照'],
  })
})

test('a deletion without its operation is refused', () => {
  // The table must hold rows for this: with none to log, the function returns 0 before it looks
  // for the batch.
  assert.throws(
    () => logTableSnapshot(db, { batchId: 999, tableName: '人事信息', action: 'delete' }),
    { message: '删除操作缺少留痕批次，已停止' },
  )
})
