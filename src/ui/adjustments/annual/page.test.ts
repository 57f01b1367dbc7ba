/*
 * Drives the annual adjustment pages in a browser, from the files a user chooses to the rows in
 * 在职工资. The four tests share one app and one login and run in the order written, so a later test
 * starts from the amounts an earlier one has saved. The school is stored and the data source mode
 * set before the reload, and the two presses after it open the page under test.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import {
  writeAssessmentFile,
  writeHousingAccounts,
} from '../../../../tests/support/adjustment-files.ts'
import { startTestApp } from '../../../../tests/support/app.ts'
import { controlsOf } from '../../../../tests/support/controls.ts'
import { sampleFinalDeduction, sampleSnapshot } from '../../../../tests/support/payroll-runs.ts'
import { selectRows } from '../../../../tests/support/queries.ts'
import { inventSchool } from '../../../../tests/support/school.ts'

const app = await startTestApp({ now: '2025-03-10T09:00:00' })
after(() => app.stop())
const { page } = app
const { button, press, see } = controlsOf(() => page)
const deductions = () => selectRows(app, 'SELECT 公积金, 养老保险缴费 FROM 在职工资 ORDER BY id')

const school = inventSchool()
const [row] = school.rows.在职工资
const unpaid = { 养老保险缴费: 0, 职业年金缴费: 0, 医疗保险: 0, 失业保险: 0, 公积金: 50 }
const { 业务年度, 月份, 姓名, 证件号码 } = row
// A second batch for the first person, with 公积金 50 and the other deductions at zero, so that the
// wizard has two batches to choose between: 001 with 600 and 002 with 50.
school.rows.在职工资.push({ 业务年度, 月份, 姓名, 证件号码, 工资批次编码: '002', ...unpaid })
await app.login()
await app.storeSchool(school)
await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
await page.reload()
await press('工资业务')
await press('社保个税')

test('the tax import is made from the ticked items', async () => {
  await page.getByText('住房补贴', { exact: true }).last().click()
  await press('生成个税')
  await see('1 人，本期收入合计 5,310.00，五险一金合计 1,375.00')
})

test('the wizard writes into the chosen batch only after the tick', async () => {
  await app.queueDialogs([writeHousingAccounts(app.root)])
  await press('选择')
  await page.getByText('grxxlist.xls', { exact: true }).waitFor()
  await press('下一步：预览')
  await page.getByText('001（现 600.00）').first().click()
  await page.getByRole('option', { name: '002（现 50.00）' }).click()
  await press('生成核对表及申报文件')
  assert.ok(await button('确认写入当前工资数据库').last().isDisabled())
  await page.getByText('我已核对生成文件').click()
  await press('确认写入当前工资数据库')
  await see('；在职工资已回写 5 项')
  // Rows come in the order of id: batch 001 has its 公积金 set to 0 and batch 002 holds the whole
  // 749.
  assert.deepEqual(await deductions(), [
    [0, 452.23],
    [749, 0],
  ])
})

test('a choice of batch drops the preview of the assessment', async () => {
  await app.queueDialogs([writeAssessmentFile(app.root)])
  await press('选择核定文件（可多选）')
  await button('移除').last().waitFor()
  await press('计算预览（不写入）')
  await see('需选择唯一扣款批次')
  await page.getByText('选择唯一扣款批次', { exact: true }).click()
  await page.getByRole('option', { name: '001', exact: true }).click()
  // The choice changes the request, which drops the preview at once, so the button must go before
  // a new preview brings it back.
  await button('确认写入当前工资数据库').last().waitFor({ state: 'detached' })
  await press('计算预览（不写入）')
  await press('生成核对表（不修改工资）')
  await page.getByText('已核对单位、执行期').click()
  await press('确认写入当前工资数据库')
  await see('正常工资四项已保存')
  // The 749 from the test before is untouched; of the two columns read here, the pension of batch
  // 001 went from 452.23 to 420.
  assert.deepEqual(await deductions(), [
    [0, 420],
    [749, 0],
  ])
})

test('a recorded deduction is settled with evidence', async () => {
  await app.sql(
    'INSERT INTO monthly_payroll_runs (year, month, unit_full_name, report_snapshot) VALUES (2025, 3, ?, ?)',
    school.unit.unitFullName,
    JSON.stringify({ ...sampleSnapshot(), insuranceFinalResults: [sampleFinalDeduction(20)] }),
  )
  await press('刷新')
  await press('登记实际执行')
  const box = page.getByRole('dialog', { name: '已有补扣记录' })
  await box.getByRole('textbox').fill('记 12 号')
  await box.getByRole('button', { name: '登记实际执行' }).click()
  await see('已执行')
  assert.ok(await button('取消未执行安排').last().isDisabled())
})
