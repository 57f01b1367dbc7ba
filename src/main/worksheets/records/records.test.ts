/*
 * Runs the record functions against a real database that `openBusiness` opens once for all tests.
 * Before each test the tables are emptied and filled with the same three salary rows, two people
 * and three payroll runs, so the expected ids and sums below follow from that fixture. The tests
 * call the functions directly, without the request layer, and check the effects in the tables
 * through `table`.
 */
import assert from 'node:assert/strict'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import type { WorksheetRecordQuery } from '../../../shared/worksheets/worksheets.ts'
import { createWorksheetRecord, updateWorksheetRecord } from './changes.ts'
import { clearWorksheet, deleteWorksheetRecord, deleteWorksheetRecords } from './deletions.ts'
import { listWorksheetRecords } from './list.ts'
import { listPersonnelChildRecords } from './person.ts'

const LIN = '110101199001010011'
const ZHOU = '11010119850505002X'

const business = await openBusiness()
const { db, table } = business
after(() => business.close())
// Runs 1 and 2 are open, for March and April; run 3 is an archived one for March. The second
// person's number is stored with a space, a comma and a small x, so that statuses come out right
// only if numbers are normalized before they are compared.
beforeEach(() =>
  db.exec(`
    DELETE FROM 在职工资;
    DELETE FROM 其他工资;
    DELETE FROM 人事信息;
    DELETE FROM 乡镇补贴;
    DELETE FROM monthly_payroll_runs;
    INSERT INTO 在职工资 (id, 姓名, 证件号码, 工资批次编码, 业务年度, 月份, 岗位工资, 实发合计)
    VALUES
      (1, '林一', '${LIN}', '001', 2025, 3, 3000, 3000),
      (2, '周二', '${ZHOU}', '001', 2025, 3, 2500.5, 2500.5),
      (3, '林一', '${LIN}', '002', 2025, 3, 800, 800);
    INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态)
    VALUES ('林一', '${LIN}', '在职'), ('周二', ' 110101 19850505,002x', '在职');
    INSERT INTO monthly_payroll_runs (id, year, month, archived_at, voucher_push_status)
    VALUES (1, 2025, 3, NULL, 'success'), (2, 2025, 4, NULL, 'not-pushed'), (3, 2025, 3, '2025-04-01', 'success')`),
)

const outdatedRuns = () => table('SELECT id FROM monthly_payroll_runs WHERE is_outdated = 1').flat()
const salaryIds = async (query: WorksheetRecordQuery) =>
  (await listWorksheetRecords('salary-active', query)).rows.map(({ id }) => id)

// '1,000.50' is read as 1000.5, and less the fund of 100 that leaves 900.5. The empty remark is
// stored as null and `md_row_id` is not taken from the caller. Of the runs only 1 is hit: 2 is for
// another month and 3 is archived.
test('a new salary row gets its totals and outdates the open runs of its month', async () => {
  const { recordId = 0 } = await createWorksheetRecord('salary-active', {
    姓名: '吴三',
    业务年度: 2025,
    月份: 3,
    岗位工资: '1,000.50',
    公积金: 100,
    备注: '',
    md_row_id: 'not a field',
  })
  assert.deepEqual(
    table(`
      SELECT 应发工资, 代扣工资, 代扣合计, 实发合计, 备注, md_row_id, md_created_at = md_updated_at
      FROM 在职工资
      WHERE id = ${recordId}`),
    [[1000.5, 100, 0, 900.5, null, null, 1]],
  )
  assert.deepEqual(
    table('SELECT id, outdated_reason, voucher_push_status FROM monthly_payroll_runs'),
    [
      [1, '本地工资数据已修改，请重新生成报表', 'needs-repush'],
      [2, null, 'not-pushed'],
      [3, null, 'success'],
    ],
  )
  await assert.rejects(createWorksheetRecord('local-hr-info', { md_row_id: 'x' }), {
    message: '没有可写入的字段',
  })
})

// 3000 + 200.005 is 3200.005, rounded to 3200.01. The row moves from March to April, so run 1
// loses a row it was made from and run 2 gains one.
test('a change keeps the totals right and outdates the runs of both months', async () => {
  await updateWorksheetRecord('salary-active', 1, { 月份: 4, 薪级工资: 200.005 })
  assert.deepEqual(table('SELECT 月份, 岗位工资, 应发工资, 实发合计 FROM 在职工资 WHERE id = 1'), [
    [4, 3000, 3200.01, 3200.01],
  ])
  assert.deepEqual(outdatedRuns(), [1, 2])
})

test('a change of a record that is gone fails', async () => {
  for (const worksheetId of ['salary-active', 'local-hr-info'])
    await assert.rejects(updateWorksheetRecord(worksheetId, 999, { 姓名: '吴三' }), /已不在/)
})

// The status follows from the salary tables. Without row 2 the second person has no salary left
// and becomes 调出; row 3, given that number, brings 在职 back. A row in the other salary table gives
// 其他. The last person is entered as 在职 but has no salary row, so 调出 is stored instead.
test('people are listed under their new status as soon as a record changes', async () => {
  const statuses = () => table('SELECT 人员状态 FROM 人事信息 ORDER BY id').flat()
  await deleteWorksheetRecord('salary-active', 2)
  assert.deepEqual(statuses(), ['在职', '调出'])
  await updateWorksheetRecord('salary-active', 3, { 证件号码: ZHOU })
  assert.deepEqual(statuses(), ['在职', '在职'])
  await deleteWorksheetRecords('salary-active', [1, 3])
  assert.deepEqual(statuses(), ['调出', '调出'])
  await createWorksheetRecord('salary-other', { 证件号码: LIN })
  assert.deepEqual(statuses(), ['其他', '调出'])
  await createWorksheetRecord('local-hr-info', { 姓名: '吴三', 人员状态: '在职' })
  assert.deepEqual(statuses(), ['其他', '调出', '调出'])
})

test('deleting and clearing leave an operation whose snapshots are the deleted rows', async () => {
  const lastOperation = () =>
    table(`
      SELECT kind, target_name, action, COUNT(record_id)
      FROM operation_batches AS batch
      LEFT JOIN record_change_logs ON batch_id = batch.id
      GROUP BY batch.id
      ORDER BY batch.id DESC
      LIMIT 1`)[0]

  // More ids than a statement takes parameters.
  const ids = Array.from({ length: 40_000 }, (_, index) => index + 3)
  // Of the ids 3 to 40002 only 3 is stored: the answer counts the ids asked for, the log holds one
  // snapshot. Row 2 goes next, which leaves row 1 for the clearing.
  assert.equal((await deleteWorksheetRecords('salary-active', ids)).affectedRows, 40_000)
  assert.deepEqual(lastOperation(), ['worksheet.delete-records', '在职工资', 'delete', 1])
  assert.equal((await deleteWorksheetRecords('salary-active', [])).affectedRows, 0)

  await deleteWorksheetRecord('salary-active', 2)
  assert.deepEqual(lastOperation(), ['worksheet.delete-record', '在职工资', 'delete', 1])
  assert.equal((await clearWorksheet('salary-active')).affectedRows, 1)
  assert.deepEqual(lastOperation(), ['worksheet.clear', '在职工资', 'clear', 1])
  assert.deepEqual(table('SELECT * FROM 在职工资'), [])
})

/**
 * Limits are cut to whole numbers between 1 and 100000, and a negative offset becomes 0. Sorting
 * is descending unless `asc` is given: the amounts 3000, 2500.5, 800 belong to the ids 1, 2, 3, so
 * offset 2 gives 3. Equal names keep the newer row first, hence 3 before 1.
 */
const pages: [query: WorksheetRecordQuery, limit: number, offset: number, ids: number[]][] = [
  [{}, 100, 0, [3, 2, 1]],
  [{ limit: 0 }, 1, 0, [3]],
  [{ limit: 200_000, offset: -5 }, 100_000, 0, [3, 2, 1]],
  [{ limit: 1.9, offset: 1 }, 1, 1, [2]],
  [{ sortColumn: '姓名', sortOrder: 'asc' }, 100, 0, [2, 3, 1]],
  [{ sortColumn: '岗位工资', limit: 1, offset: 2 }, 1, 2, [3]],
  [{ sortColumn: 'md_updated_at', sortOrder: 'asc' }, 100, 0, [3, 2, 1]],
]
for (const [query, limit, offset, ids] of pages)
  test(`page ${JSON.stringify(query)}`, async () => {
    const page = await listWorksheetRecords('salary-active', query)
    assert.deepEqual([page.limit, page.offset, page.total], [limit, offset, 3])
    assert.deepEqual(
      page.rows.map(({ id }) => id),
      ids,
    )
  })

/**
 * An amount is searched as SQLite writes it, so 3000 is found by '3000.0'. `%` and `_` act as
 * wildcards, and the case of Latin letters is ignored. An unknown view shows all rows;
 * 'constructor' is there because a plain object used as a lookup table would find an inherited
 * member under that name.
 */
const selections: [query: WorksheetRecordQuery, ids: number[]][] = [
  [{ search: ' 林一 ' }, [3, 1]],
  [{ search: '002x' }, [2]],
  [{ search: LIN }, [3, 1]],
  [{ search: '500.5' }, [2]],
  [{ search: '3000.0' }, [1]],
  [{ search: '1_0_0119850' }, [2]],
  [{ search: '%' }, [3, 2, 1]],
  [{ search: '吴' }, []],
  [{ search: '林_' }, [3, 1]],
  [{ view: '工资(001)' }, [2, 1]],
  [{ view: '数币(002)' }, [3]],
  [{ view: '全部' }, [3, 2, 1]],
  [{ view: 'constructor' }, [3, 2, 1]],
  [{ view: '工资(001)', search: '林一' }, [1]],
]
for (const [query, ids] of selections)
  test(`selection ${JSON.stringify(query)}`, async () =>
    assert.deepEqual(await salaryIds(query), ids))

// The second search differs from the first only in its offset, which is applied after the ids are
// listed. With the remembered list [2] offset 1 would give nothing; the update in between makes it
// be read anew as [3, 2].
test('a text in an amount column is found and a turned page knows of new rows', async () => {
  db.run(`UPDATE 在职工资 SET 岗位工资 = '待定' WHERE id = 2`)
  assert.deepEqual(await salaryIds({ search: '待定' }), [2])
  db.run(`UPDATE 在职工资 SET 岗位工资 = '待定' WHERE id = 3`)
  assert.deepEqual(await salaryIds({ search: '待定', offset: 1 }), [2])
})

// Only 5 qualifies: 1 is where the scale starts, 6 is no step of it, and a missing number matches
// nothing.
test('the township view shows whose years bring a raise', async () => {
  db.exec(`
    DELETE FROM 乡镇工作年限对照;
    INSERT INTO 乡镇工作年限对照 (乡镇工作年限) VALUES (1), (5), (10);
    INSERT INTO 乡镇补贴 (姓名, 乡镇工作年限)
    VALUES ('林一', 1), ('周二', 5), ('吴三', 6), ('郑四', NULL)`)
  const { rows } = await listWorksheetRecords('township-allowance', { view: '当年应调整' })
  assert.deepEqual(
    rows.map((row) => row.姓名),
    ['周二'],
  )
})

test("a person's child records come from four worksheets, also where there are none", async () => {
  db.run('INSERT INTO 教职工学历 (教职工身份证号, 学历) VALUES (?, ?)', [LIN, '本科'])
  const groups = await listPersonnelChildRecords(LIN)
  assert.deepEqual(
    groups.map(({ worksheetName, rows }) => [worksheetName, rows.length]),
    [
      ['教职工学历', 1],
      ['教职工教师资格', 0],
      ['教职工任教信息', 0],
      ['教职工工作履历', 0],
    ],
  )
  assert.ok(groups.every(({ fields }) => fields.every(({ name }) => name !== '教职工身份证号')))
  assert.deepEqual(await listPersonnelChildRecords(''), [])
})

// The trigger makes every update of a person fail, and so the refresh that follows the deletion.
// It is dropped afterwards because the tests share one connection.
test('a record that is stored is reported as stored, even if no status can be refreshed', async (context) => {
  context.mock.method(console, 'error', () => {})
  db.exec(`
    CREATE TEMP TRIGGER full_disk BEFORE UPDATE ON 人事信息
    BEGIN SELECT RAISE(ABORT, 'database or disk is full'); END`)
  context.after(() => db.exec('DROP TRIGGER full_disk'))
  assert.equal((await deleteWorksheetRecord('salary-active', 2)).affectedRows, 1)
  assert.deepEqual(await salaryIds({}), [3, 1])
})
