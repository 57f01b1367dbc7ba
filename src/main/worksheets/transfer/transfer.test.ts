/*
 * Checks the retirement transfer and its revert against a database that is opened once and shared
 * by the tests. Before each test four tables are emptied and filled again with two people, one of
 * them paid in two batches. The operation_batches table is not emptied there, so a test reads the
 * highest id right after its transfer to learn which batch to revert. Apart from return values,
 * the tests read the tables directly, because a refused or failed operation has to leave the rows
 * as they were.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { previewRetirementRevert, revertRetirementTransfer } from './revert.ts'
import { previewRetirementTransfer, transferActiveEmployeeToRetired } from './transfer.ts'

/**
 * Ends in a letter on purpose: the tests write it in lower case, with a leading space and with a
 * full-width Ｘ.
 */
const LIN = '11010119650101001X'
const ZHOU = '110101196601010020'

const business = await openBusiness()
const { db, table } = business
after(() => business.close())
// The second row of 林一 differs in how the number is typed and has no batch name. It must still
// count as the same person, and its batch is then labelled by the code alone: '002' beside
// '工资(001)'.
beforeEach(() =>
  db.exec(`
    DELETE FROM 在职工资;
    DELETE FROM 退休工资;
    DELETE FROM 人事信息;
    DELETE FROM monthly_payroll_runs;
    INSERT INTO 在职工资
      (姓名, 证件号码, 工资类别编码, 工资批次名称, 工资批次编码, 业务年度, 月份, 住房补贴, 应发工资, 备注)
    VALUES
      ('林一', '${LIN}', '002', '工资', '001', 2025, 3, 300, 5300, '教研'),
      ('周二', '${ZHOU}', '001', '工资', '001', 2025, 3, 300, 4300, ''),
      ('林一', ' ${LIN.toLowerCase()}', '002', NULL, '002', 2025, 3, 0, 800, '');
    INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态)
    VALUES ('林一', '${LIN}', '在职'), ('周二', '${ZHOU}', '在职');
    INSERT INTO monthly_payroll_runs (year, month) VALUES (2025, 3)`),
)

/**
 * 林一 has two rows and either may come back; that is enough, since a transfer started from one row
 * takes the others along. An unknown name gives 0.
 */
const idOf = (name: string) =>
  db.get<{ id: number }>('SELECT id FROM 在职工资 WHERE 姓名 = ?', [name])?.id ?? 0
/**
 * All columns, ids included, so a comparison also notices a row that came back under another id.
 */
const activeRows = () => table('SELECT * FROM 在职工资 ORDER BY id')
/**
 * MAX over an empty table gives one row holding null, which the fallback turns into 0.
 */
const lastBatchId = () =>
  db.get<{ id: number }>('SELECT MAX(id) AS id FROM operation_batches')?.id ?? 0

test('a person retires with every batch, and the revert puts everything back', async () => {
  const before = activeRows()
  const result = await transferActiveEmployeeToRetired(idOf('林一'))
  assert.deepEqual(
    [result.batches, result.insertedRows, result.deletedRows, result.statusUpdatedRows],
    [['工资(001)', '002'], 2, 2, 1],
  )
  assert.deepEqual(table('SELECT 姓名 FROM 在职工资'), [['周二']])
  // Amounts start again at 0 (住房补贴 was 300), while period, batch and a filled 备注 are carried over;
  // an empty 备注 arrives as null. With no retired rows to go by, category 002 becomes 006.
  assert.deepEqual(
    table(`
      SELECT 姓名, 工资批次编码, 工资类别编码, 工资类别名称, 业务年度, 月份, 住房补贴, 应发工资小计, 实发合计, 备注
      FROM 退休工资
      ORDER BY id`),
    [
      ['林一', '001', '006', '事业退休', 2025, 3, 0, 0, 0, '教研'],
      ['林一', '002', '006', '事业退休', 2025, 3, 0, 0, 0, null],
    ],
  )
  assert.deepEqual(table('SELECT 人员状态 FROM 人事信息 ORDER BY id'), [['退休'], ['在职']])
  // The payroll run of the same month was computed with the person still active, so it is marked
  // outdated.
  assert.deepEqual(table('SELECT is_outdated FROM monthly_payroll_runs'), [[1]])

  // An edit made after the transfer is counted in the preview but does not block the revert: the
  // edited row is deleted with the other.
  db.exec(`UPDATE 退休工资 SET 住房补贴 = 90, md_updated_at = 'later' WHERE 工资批次编码 = '001'`)
  const batchId = lastBatchId()
  const preview = await previewRetirementRevert(batchId)
  assert.deepEqual(preview, {
    batchId,
    canRevert: true,
    message: undefined,
    idCard: LIN,
    name: '林一',
    batches: ['工资(001)', '002'],
    activeRowsToRestore: 2,
    retiredRowsToDelete: 2,
    retiredRowsMissing: 0,
    modifiedRetiredRows: 1,
  })
  const reverted = await revertRetirementTransfer(batchId)
  assert.deepEqual(reverted.messages, [
    '已恢复在职工资 2 行，删除退休工资 2 行，人员状态已刷新为在职',
  ])
  assert.deepEqual(activeRows(), before)
  assert.deepEqual(table('SELECT * FROM 退休工资'), [])
  assert.deepEqual(table('SELECT 人员状态 FROM 人事信息'), [['在职'], ['在职']])

  // Reverting twice would restore the rows twice. The revert throws, while the preview returns the
  // same text as its message.
  const message = '该退休操作已撤销过，无需重复撤销'
  await assert.rejects(revertRetirementTransfer(batchId), { message })
  assert.equal((await previewRetirementRevert(batchId)).message, message)
})

test('a transfer takes the rows of one person, however the number is typed', async () => {
  // Changes both rows of 林一, while 人事信息 keeps the plain X, so the status is refreshed only if the
  // two forms compare as equal.
  db.exec(`UPDATE 在职工资 SET 证件号码 = '${LIN.replace('X', 'Ｘ')}' WHERE 姓名 = '林一'`)
  assert.equal((await transferActiveEmployeeToRetired(idOf('林一'))).deletedRows, 2)
  assert.deepEqual(table('SELECT 人员状态 FROM 人事信息 ORDER BY id'), [['退休'], ['在职']])

  // A lone comma counts as no number. If it were accepted as an empty key, the row of 吴三 without a
  // number could pass for the same person.
  db.exec(`INSERT INTO 在职工资 (姓名, 证件号码) VALUES ('吴三', NULL), ('郑四', ',')`)
  await assert.rejects(transferActiveEmployeeToRetired(idOf('郑四')), /缺少证件号码/)
})

test('the category is that of most retired staff of the same kind', async () => {
  // 014 occurs twice and 004 once, so 014 wins, and its name is taken from the same rows.
  db.exec(`
    INSERT INTO 退休工资 (工资类别编码, 工资类别名称)
    VALUES ('014', '行政退休人员'), ('014', '行政退休人员'), ('004', '行政退休')`)
  await transferActiveEmployeeToRetired(idOf('周二'))
  assert.deepEqual(table(`SELECT 工资类别编码, 工资类别名称 FROM 退休工资 WHERE 姓名 = '周二'`), [
    ['014', '行政退休人员'],
  ])
})

test('a transfer that cannot be whole changes nothing', async () => {
  // An unknown id makes even the preview throw; a conflict, as below, is reported through canApply
  // and message.
  await assert.rejects(previewRetirementTransfer(0), { message: '未找到选中的在职工资记录' })

  // Only batch 001 collides, yet the row of batch 002 must stay as well: the transfer is all or
  // nothing.
  db.exec(`INSERT INTO 退休工资 (证件号码, 工资批次编码) VALUES ('${LIN}', '001')`)
  const before = activeRows()
  const message = '退休工资已存在同身份证、同批次记录：工资(001)'
  const preview = await previewRetirementTransfer(idOf('林一'))
  assert.deepEqual([preview.canApply, preview.message], [false, message])
  await assert.rejects(transferActiveEmployeeToRetired(idOf('林一')), { message })

  // Clears the sync identity as soon as it is set, so the transfer fails after the active row was
  // already removed. The unchanged rows at the end show that the removal was rolled back too.
  db.exec(`
    CREATE TRIGGER without_identity AFTER UPDATE OF sync_uid ON 退休工资
    BEGIN UPDATE 退休工资 SET sync_uid = NULL WHERE id = NEW.id; END`)
  await assert.rejects(transferActiveEmployeeToRetired(idOf('周二')), {
    message: '转退休新建行缺少同步身份，已回滚，请重试',
  })
  // The trigger would outlive this test, as the reset before each test only touches rows.
  db.exec('DROP TRIGGER without_identity')
  assert.deepEqual(activeRows(), before)
})

test('a revert never guesses', async () => {
  const formerId = idOf('周二')
  await transferActiveEmployeeToRetired(formerId)
  const batchId = lastBatchId()

  // The removed row still belongs to month 3, so restoring it now would mix two months. Month 3 is
  // set again afterwards to let the next refusal have its own cause.
  db.exec('UPDATE 在职工资 SET 月份 = 4; UPDATE 退休工资 SET 月份 = 4')
  await assert.rejects(revertRetirementTransfer(batchId), /^Error: 不能撤销退休：.*不能跨月恢复/)
  db.exec('UPDATE 在职工资 SET 月份 = 3; UPDATE 退休工资 SET 月份 = 3')

  // The leading space and the batch code '1' instead of '001' must not hide that this is the row
  // to be restored.
  db.exec(`
    INSERT INTO 在职工资 (姓名, 证件号码, 工资批次编码, 业务年度, 月份)
    VALUES ('重新录入', ' ${ZHOU}', '1', 2025, 3)`)
  await assert.rejects(revertRetirementTransfer(batchId), /要恢复的在职记录已经存在/)
  db.exec(`DELETE FROM 在职工资 WHERE 姓名 = '重新录入'`)

  // A retired row that the transfer did not create would leave the person both active and retired
  // after a revert.
  db.exec(`
    INSERT INTO 退休工资 (姓名, 证件号码, 工资批次编码, 业务年度, 月份)
    VALUES ('周二', '${ZHOU}', '002', 2025, 3)`)
  assert.match(
    (await previewRetirementRevert(batchId)).message ?? '',
    /^不能撤销退休：周二 在「退休工资」中还有不是转退休时生成的记录/,
  )
  db.exec(`DELETE FROM 退休工资 WHERE 工资批次编码 = '002'`)

  // Somebody else has taken the row's number meanwhile.
  db.run(`INSERT INTO 在职工资 (id, 姓名, 业务年度, 月份) VALUES (?, '吴三', 2025, 3)`, [formerId])
  await revertRetirementTransfer(batchId)
  assert.notEqual(idOf('周二'), formerId)
  assert.equal(idOf('吴三'), formerId)

  assert.equal((await previewRetirementRevert(0)).message, '未找到该操作批次')
  // The newest batch is now one that the revert itself has written, not the transfer.
  assert.equal((await previewRetirementRevert(lastBatchId())).message, '该批次不是人员转退休操作')
  // Has the right kind but no meta_json, so there is nothing to tell which rows belong to it.
  db.run(`INSERT INTO operation_batches (kind) VALUES ('worksheet.retire-active-employee')`)
  assert.match((await previewRetirementRevert(lastBatchId())).message ?? '', /由旧版本生成/)
})
