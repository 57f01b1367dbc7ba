/*
 * Drives the payroll page in a test app: a changed identity number must hold up preprocessing
 * until the user accepts the match by name, and a month generated from local tables must be
 * exportable to Excel.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startTestApp } from '../../../../../tests/support/app.ts'
import { controlsOf } from '../../../../../tests/support/controls.ts'
import {
  generateMonth,
  listRuns,
  prepareMonth,
  SAMPLE_DAY,
} from '../../../../../tests/support/month.ts'

test('another number for a known name is asked about; local tables are exported', async () => {
  await using app = await startTestApp({ now: SAMPLE_DAY })
  const { page } = app
  const { press, see } = controlsOf(() => page)
  const input = await prepareMonth(app, { mode: 'salary-workbook' })
  const [{ idCard }] = await app.sql('SELECT 证件号码 AS idCard FROM 在职工资')
  // There is no WHERE clause, so the whole table gets the number.
  const renumber = (number: string) => app.sql('UPDATE 在职工资 SET 证件号码 = ?', number)
  await renumber('999999199001010998')
  await page.reload()
  for (const name of ['工资业务', '工资报账', '确认并开始']) await press(name)
  await see(/姓名唯一匹配。确认后系统会记住/)
  await press('先不继续')
  await see('已暂不继续，可核对身份证后再次预处理')
  // Declining must leave no run behind. The second attempt answers the identity question first and
  // the differences after it.
  assert.deepEqual(await listRuns(app), [])
  for (const name of ['工资报账', '确认并开始', '确认并继续', '确认全部差异并写入'])
    await press(name)
  await see('身份确认通过，月度工资报账预处理完成')
  await see(/^已生成 \d+ 张报表预览/)
  assert.equal((await listRuns(app)).length, 1)

  // Undoes the first half, so that the export works on a fresh run.
  await renumber(idCard)
  await app.sql('DELETE FROM monthly_payroll_runs')
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  await generateMonth(app, {
    ...input,
    dataSourceMode: 'integrated',
    salaryWorkbookPath: undefined,
  })
  await page.reload()
  for (const name of ['工资业务', '查看', '导出Excel']) await press(name)
  await see(/工资表 Excel 已导出（.*在职工资.*）/)
})
