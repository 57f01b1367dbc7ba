/*
 * Runs whole imports of a retirees' workbook and checks in which salary worksheet people end up,
 * which amounts stay and whom the warnings name. `store` puts a row straight into a table, while
 * `importRetirees` writes rows of the same shape to an Excel file and imports that. All tests
 * share one database and one file path, so they must run one after another, each on emptied salary
 * tables.
 */
import assert from 'node:assert/strict'
import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { after, beforeEach, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { workbookBytes } from '../../../../tests/support/workbooks.ts'
import { setNow } from '../../app/clock.ts'
import { insertRow } from '../../app/database/index.ts'
import { advanceSalaryTablesPeriod } from '../../payroll/month/advance.ts'
import { recomputeOtherSalaryTotals } from '../../payroll/write-back/index.ts'
import { insertOperationBatch } from '../operations/index.ts'
import { transferActiveEmployeeToRetired } from '../transfer/transfer.ts'
import { importWorksheetFile } from './index.ts'

const business = await openBusiness()
const { db, rowsOf } = business
after(() => business.close())

const [LIN, ZHOU, WU] = ['110101195001010011', '110101195002020022', '110101195003030033']

interface Pay {
  住房补贴?: number
  其他一?: number
  备注一?: string
  工资类别名称?: string
  工资批次编码?: string
}

const person = (姓名: string, 证件号码: string, pay: Pay = {}) => ({
  工资类别名称: '事业退休',
  业务年度: 2025,
  月份: 3,
  姓名,
  证件号码,
  工资批次编码: '001',
  住房补贴: 800,
  其他一: 0,
  备注一: '',
  ...pay,
})
/**
 * The stored total is worked out here, 800 + 0 = 800 by default; rows for a file carry no 实发合计, so
 * there the import has to supply it.
 */
const store = (table: string, row: ReturnType<typeof person>) =>
  insertRow(db, table, { ...row, 实发合计: row.住房补贴 + row.其他一 })

async function importRetirees(...people: ReturnType<typeof person>[]) {
  const target = path.join(business.root, '离退休.xlsx')
  // Values are written by position under the first person's keys. That holds because `person` sets
  // the fields in a fixed order and an override replaces a value without moving it.
  const headers = Object.keys(people[0])
  await writeFile(target, workbookBytes({ 表: [headers, ...people.map(Object.values)] }))
  return importWorksheetFile(target, 'salary-retired', { integratedAutoConfirm: true })
}
const names = (table: string) => rowsOf(table, '姓名').map((row) => row.姓名)

beforeEach(() => {
  // The default rows are of March 2025, so the clock returns there even after a test has moved it
  // to April.
  setNow(new Date('2025-03-20T09:00:00'))
  for (const table of ['在职工资', '退休工资', '其他工资']) db.run(`DELETE FROM ${table}`)
})

test('an allowance that comes or goes moves nobody to another worksheet', async () => {
  store('退休工资', person('林一', LIN))
  const heating = { 其他一: 25.5, 备注一: '取暖补助' }
  // Both have the same allowance; the one already stored stays in 退休工资, the new one goes to 其他工资.
  const first = await importRetirees(person('林一', LIN, heating), person('周二', ZHOU, heating))
  assert.deepEqual([names('退休工资'), names('其他工资')], [['林一'], ['周二']])
  assert.equal(first.warnings, undefined)

  // Without the allowance the second person would count as an ordinary retiree, yet stays where
  // the first import put them.
  await importRetirees(person('林一', LIN), person('周二', ZHOU))
  assert.deepEqual([names('退休工资'), names('其他工资')], [['林一'], ['周二']])

  store('在职工资', person('吴三', WU))
  await assert.rejects(importRetirees(person('吴三', WU, heating)), /吴三 在文件里是退休人员/)
})

test('whoever an allowance has put into both worksheets keeps each batch where it is', async () => {
  const second = { 工资批次编码: '002', 住房补贴: 100 }
  store('退休工资', person('林一', LIN))
  store('退休工资', person('林一', LIN, second))
  store('其他工资', person('林一', LIN, { 备注一: '取暖补助' }))
  store('退休工资', person('周二', ZHOU))
  store('其他工资', person('周二', ZHOU, { ...second, 备注一: '取暖补助' }))
  const people = [person('林一', LIN), person('周二', ZHOU)]
  // Two people with batches 001 and 002 each make four rows. Every one has its record in one of
  // the two worksheets, so nothing is written.
  const { rowCount, routedBatches } = await importRetirees(
    ...people.flatMap((row) => [row, { ...row, ...second }]),
  )
  assert.deepEqual([rowCount, routedBatches?.map((batch) => batch.rowCount)], [0, [0]])
})

test('whoever comes into a second worksheet is named with both amounts', async () => {
  store('退休工资', person('林一', LIN))
  // The stored 800 stays in 退休工资 while this row goes to 其他工资 with 900, hence both amounts in the
  // warning.
  const survivor = { 工资类别名称: '遗属补助', 住房补贴: 900, 备注一: '遗属生活补助' }
  const { warnings, message } = await importRetirees(person('林一', LIN, survivor))
  assert.deepEqual(warnings, [
    '新增后在两张工资表里都有工资，请核对是否重复：林一（「退休工资」800.00 元，「其他工资」900.00 元）',
  ])
  assert.ok(message.endsWith(warnings?.[0] ?? '-'))
  // By now the second place is a stored one, no longer new, so the same file warns of nobody.
  assert.equal((await importRetirees(person('林一', LIN, survivor))).warnings, undefined)
})

test('a corrected number is named, two namesakes of the file are not', async () => {
  store('退休工资', person('林一', LIN))
  // The stored number is in the file as well, so the second number must be another person,
  // although the names are equal without the blank.
  const both = await importRetirees(person('林一', LIN), person('林 一', ZHOU))
  assert.equal(both.warnings, undefined)

  // Now the first number is missing from the file and only the third is new, so those two are
  // paired; the second is already stored.
  const corrected = await importRetirees(person('林一', ZHOU), person('林一', WU))
  assert.equal(corrected.insertedRows, 1)
  assert.match(
    corrected.warnings?.join() ?? '',
    new RegExp(`^新增人员与表中原有人员同名.*：林一（「退休工资」，原 ${LIN}，新 ${WU}）$`),
  )
})

test('a retirement here takes the amounts of the file; another 0 is named and stays', async () => {
  const id = store('在职工资', { ...person('林一', LIN), 备注一: '乡镇补贴' })
  await transferActiveEmployeeToRetired(id)
  store('退休工资', person('周二', ZHOU, { 住房补贴: 0 }))

  const file = [person('林一', LIN, { 住房补贴: 900 }), person('周二', ZHOU)]
  const { warnings, rowCount, message } = await importRetirees(...file)
  // The '' stored for the second person shows that their row was left as it was.
  assert.deepEqual(rowsOf('退休工资', '姓名, 实发合计, 备注一').map(Object.values), [
    ['林一', 900, null],
    ['周二', 0, ''],
  ])
  assert.match(message, /转退休后还没有金额的 1 行已按文件填入；.*新增 0 行，跳过已存在 1 行/)
  assert.equal(rowCount, 1)
  const unpaid = '「退休工资」里是 0、文件里有金额，没有改动。如果应该发放，请在表中填上金额：'
  assert.deepEqual(warnings, [`${unpaid}周二（800.00 元）`])

  // A 0 set after the transfer, with a new `md_updated_at`, counts as a decision: the amount is
  // not filled in again and the person joins the warning.
  db.run(`
    UPDATE 退休工资 SET 住房补贴 = 0, 实发合计 = 0, md_updated_at = 'later' WHERE 姓名 = '林一'`)
  const again = await importRetirees(...file)
  assert.deepEqual(again.warnings, [`${unpaid}林一（900.00 元）、周二（800.00 元）`])
  assert.equal(again.rowCount, 0)
})

test('only what somebody has typed counts as a change of the new retiree', async () => {
  await transferActiveEmployeeToRetired(store('在职工资', person('林一', LIN)))
  // Recomputing totals and advancing the month also write to the new row; neither may count as
  // typing.
  recomputeOtherSalaryTotals(db, '退休工资')
  const batchId = insertOperationBatch(db, { kind: 'monthly-payroll.archive-month' })
  setNow(new Date('2025-04-10T09:00:00'))
  advanceSalaryTablesPeriod(db, batchId, { year: 2025, month: 3 })
  const import800 = async () => {
    await importRetirees({ ...person('林一', LIN), 月份: 4 })
    return rowsOf('退休工资', '住房补贴').map((row) => row.住房补贴)
  }
  // Sets amounts without setting `md_updated_at`, unlike the edit in the test before.
  const takeFromOtherPc = (amount: number) =>
    db.run(`UPDATE 退休工资 SET 住房补贴 = ${amount}, 应发工资小计 = ${amount}`)
  takeFromOtherPc(750)
  assert.deepEqual(await import800(), [750])
  // The 750 was kept because it is an amount; a 0 that nobody typed gives way to the 800 of the
  // file.
  takeFromOtherPc(0)
  assert.deepEqual(await import800(), [800])
})
