/*
 * Drives the payroll page of a running test app through the work with school-hired staff:
 * reimbursing, previewing, exporting, closing, and checking insurance against the declaration. One
 * app serves all tests, and they build on the state that earlier ones leave behind, so their order
 * matters: the ledger test near the end needs the month that the first test closes. Some presses
 * happen while a sync ends, to show that overlapping reads do not spoil the result.
 */
import assert from 'node:assert/strict'
import { rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../../../tests/support/app.ts'
import { controlsOf, endAutoSync, holdRequests } from '../../../../../tests/support/controls.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../../../../tests/support/month.ts'
import { inventSchool } from '../../../../../tests/support/school.ts'
import {
  asDesignatedUnit,
  inventSchoolHiredStaff,
  saveLedger,
} from '../../../../../tests/support/school-hired.ts'
import { declarationRows } from '../../../../../tests/support/source-files.ts'
import { workbookBytes } from '../../../../../tests/support/workbooks.ts'
import type { SourceFileVersion } from '../../../../shared/payroll/sources/sources.ts'

/**
 * The rows carry no personal tax, as the tax workbook is removed before the school-hired pay is
 * reimbursed.
 */
const untaxed = inventSchoolHiredStaff(3).map((row) => ({
  ...row,
  otherDeductions: { ...row.otherDeductions, personalTax: 0 },
}))
let app: TestApp

before(async () => {
  app = await startTestApp({ now: SAMPLE_DAY })
  const input = await prepareMonth(app, { school: asDesignatedUnit() })
  await generateMonth(app, input)
  // Removed only after the regular month has been generated; the reimbursement is then expected to
  // say that no tax file was found.
  rmSync(input.taxWorkbookPath ?? '')
  // February is the salary month that is reimbursed in March; March is the ledger that the
  // insurance check and the last preview use.
  for (const period of ['2025-02', '2025-03']) await saveLedger(app, period, untaxed)
  await app.page.setViewportSize({ width: 1100, height: 720 })
  await app.page.reload()
  await press('工资数据')
  await press('校聘工资')
  // Leaves the ledger page on February, which is then closed.
  await button('编辑').last().click()
  await press('取消')
  await press('工资业务')
})
// `app` is still unset if the start itself failed.
after(() => app?.stop())

/**
 * The page is passed as a function because `app` gets its value only in `before`.
 */
const { button, press, see } = controlsOf(() => app.page)
const seeOnPaper = (title: string, text: string) =>
  app.page.frameLocator(`iframe[title="${title}"]`).getByText(text).first().waitFor()

/** The sync makes the page read again what the button waits for. */
async function pressWhileSyncEnds(name: string) {
  // The hold must be in place before the press, so that the ledger read is still open when the
  // sync brings its change; releasing it lets the press go on.
  const release = await holdRequests(app.page, 'temporary-payroll:get-ledger')
  await press(name)
  await endAutoSync(app.page, { receivedChanges: 1 })
  await release()
}

async function reimburse() {
  await pressWhileSyncEnds('校聘工资报账 202503')
  await see('未检测到个税表，无法核对')
  // The button stays disabled until the box under the hints is ticked.
  assert.ok(await button('保留原值并生成').isDisabled())
  await app.page.getByText('已核对以上提示').click()
  await press('保留原值并生成')
  await see('已生成校聘工资表、报销凭证和记账凭证。')
}

test('a month is reimbursed, shown with the regular vouchers, exported and closed', async () => {
  await reimburse()
  await press('打印与导出')
  await seeOnPaper('报表打印预览', '韩小禾')
  await app.page.getByRole('tab', { name: '凭证', exact: true }).click()
  await see('扣校聘个人五险')

  await press('预览与输出')
  await seeOnPaper('校聘工资打印预览', '8235.00')
  await press('导出 Excel')
  await see('已导出到数据输出文件夹。')
  await press('关闭')

  // Saving the February ledger again makes the voucher just produced outdated, which the page
  // notices on refresh. The second reimbursement yields a current one, so the warning has to
  // disappear.
  await saveLedger(app, '2025-02', untaxed)
  await press('刷新')
  await see('该校聘凭证已过期，请重新生成')
  await reimburse()
  await app.page.getByText('该校聘凭证已过期').waitFor({ state: 'detached' })

  await button('校聘月结').first().click()
  await press('确认月结')
  await see('校聘月结完成：历史查询月份202503')
  // March is still on view, but its close moves the next reimbursement on to April.
  await button('校聘工资报账 202504').waitFor()
})

test('insurance that does not add up is shown in full, also when a sync ends meanwhile', async () => {
  await pressWhileSyncEnds('核对申报期校聘保险')
  await see('临时人员核对（2025-03 · 第 1 版）')
  await see('「失业保险」人数对不上')
})

test('after a switch back, our copy of the declaration is checked', async () => {
  const april = declarationRows(inventSchool(3, { year: 2025, month: 4 }))
  // A file with April's rows now lies in the import folder, while the stored version for March is
  // made the current one below.
  writeFileSync(join(app.instance.importFolder, '错.xlsx'), workbookBytes({ 汇总: april }))
  const versions = await app.request('monthly-payroll:list-source-versions', 2025, 3)
  const { id } = versions.find(({ kind }: SourceFileVersion) => kind === 'social')
  await app.request('monthly-payroll:set-source-version-current', id)
  // With the saved reports gone, the mismatch seen below can only come from a new check.
  await app.sql('DELETE FROM temporary_payroll_reconciliations')
  await app.page.reload()
  await press('工资业务')
  await press('核对申报期校聘保险')
  await see('「失业保险」人数对不上')
})

test('the ledger page has moved on from the closed month, and previews the next', async () => {
  await press('工资数据')
  await press('校聘工资')
  // A trial click checks that the button can be pressed without pressing it.
  await button('+ 记录').click({ trial: true })
  await press('预览与输出')
  await see('2025-03 · 第 1 版 · 当前版本')
  await app.page.getByText('输出包含单位承担').click()
  await seeOnPaper('校聘工资打印预览', '单位承担合计')
})

test('a refresh finds the school-hired staff where the setting could not be read before', async () => {
  let isRefused = true
  await app.page.route('**/request', (route) =>
    isRefused && route.request().postData()?.includes('unit-settings:get')
      ? route.abort()
      : route.fallback(),
  )
  await app.page.reload()
  await press('工资业务')
  // Waiting for the error makes sure that the setting was refused before the route lets it
  // through; otherwise the refresh would prove nothing.
  await app.page.locator('.el-message--error').first().waitFor()
  isRefused = false
  await press('刷新')
  await see('校聘工资报账 2025')
})
