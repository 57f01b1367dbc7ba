import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from '../../../tests/support/app.ts'
import { holdRequests } from '../../../tests/support/controls.ts'
import { inventSchool } from '../../../tests/support/school.ts'
import { closeToasts, toastsOf } from '../../../tests/support/toasts.ts'
import { eventually } from '../../../tests/support/waiting.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'

const PASSWORD = '135790'
const DIAGNOSTICS_CODE = 'abc123456'

const app = await startTestApp({
  password: PASSWORD,
  env: { PAYROLL_DIAGNOSTICS_CODE: DIAGNOSTICS_CODE },
})
after(() => app.stop())
const { page } = app
const school = inventSchool()
const dialog = page.getByRole('dialog', { name: '系统设置' })
const box = page.locator('.el-message-box:visible')
const field = (label: string) => dialog.getByRole('tabpanel').getByLabel(label, { exact: true })
const press = (name: string, within = dialog) =>
  within.getByRole('button', { name, exact: true }).first().click()
const showTab = (name: string) => dialog.getByRole('tab', { name }).click()
const storedUnit = () => app.request('unit-settings:get')

await page.setViewportSize({ width: 1100, height: 720 })
await page.getByLabel('密码', { exact: true }).fill(PASSWORD)
await page.getByRole('button', { name: '立即登录' }).click()

async function openSettings(tab = '单位信息') {
  if (await dialog.isVisible()) await press('关闭')
  await page.getByRole('button', { name: '设置 / 备份' }).click()
  await showTab(tab)
}

/** Closes it too, so that the next one can be told from it. */
async function expectToast(text: string) {
  await toastsOf(page, text).waitFor({ state: 'attached' })
  await closeToasts(page)
}

test('a unit is saved with the name that belongs to its code', async () => {
  await app.sql(`INSERT INTO 学校对照表 (单位预算编码, 单位名称) VALUES ('002202', '城关小学')`)
  await openSettings()
  const answer = await holdRequests(page, 'resolve-school')
  await field('预算单位编码').fill('002202')
  await press('保存单位信息')
  await answer()
  await expectToast('单位设置已保存')
  assert.equal((await storedUnit()).unitFullName, '城关小学')
})

test('a new installation names its unit and imports its first salary file', async () => {
  await openSettings()
  await field('预算单位编码').fill(school.unit.unitImportCode)
  await field('单位全称').fill(school.unit.unitFullName)
  await expectToast('学校对照表中未找到该预算单位编码')
  await field('账号').first().fill('123')
  await press('保存单位信息')
  await expectToast('单位设置已保存')
  await dialog.getByText('与五险缴存账户一致').click()
  assert.equal(await field('账号').nth(1).inputValue(), '123')

  const [salary] = school.rows.在职工资
  const rows = [Object.keys(salary), Object.values(salary)] as string[][]
  writeFileSync(join(app.instance.importFolder, '在职工资.xlsx'), workbookBytes({ Sheet1: rows }))
  await eventually(async () => (await app.sql('SELECT 1 FROM import_logs')).length)
  assert.deepEqual(await app.sql('SELECT 姓名 FROM 在职工资'), [{ 姓名: salary.姓名 }])
})

test('business data locks who the unit is, not its budget codes', async () => {
  await openSettings()
  await dialog.getByText('系统已有业务数据（在职工资').waitFor()
  assert.equal(await dialog.getByRole('tabpanel').locator(':disabled').count(), 7)
  await field('在职预算项目编码').fill('3301')
  await press('保存单位信息')
  await expectToast('预算项目编码和缴存账户已保存')
  assert.equal((await storedUnit()).budgetActiveCode, '3301')
})

test('a rate that is no number stops the whole salary save', async () => {
  await openSettings('工资设置')
  await dialog.getByText('本单位有校聘人员').click()
  await dialog.getByText('本地工资数据').click()
  await field('大额医疗每人每月').fill('abc')
  await press('保存工资设置')
  await expectToast('“大额医疗每人每月”要填不小于 0 的数字')
  assert.doesNotMatch(await app.log(), /monthly-payroll:settings:set/)

  await field('大额医疗每人每月').fill('')
  await press('保存工资设置')
  await expectToast('工资设置已保存')
  assert.equal((await storedUnit()).largeMedicalMonthlyRate, 0)
  assert.equal((await app.request('monthly-payroll:settings:get')).dataSourceMode, 'integrated')
})

test('a form that could not be read cannot be saved', async () => {
  await app.sql('ALTER TABLE 学校对照表 RENAME TO 暂存')
  await openSettings('工资设置')
  await dialog.getByText('工资设置没有读取成功').waitFor()
  assert.equal(await dialog.getByRole('button', { name: /^保存/ }).count(), 0)
  await app.sql('ALTER TABLE 暂存 RENAME TO 学校对照表')
  await press('重试')
  await dialog.getByRole('button', { name: '保存工资设置' }).waitFor()
})

test('a stored password stays when its field is left empty', async () => {
  await openSettings('外部站点')
  await field('密码').first().fill('秘密')
  for (const url of ['https://example.invalid/', '']) {
    await field('网址').first().fill(url)
    await press('保存')
    await expectToast('外部站点已保存')
    assert.equal(await dialog.getByPlaceholder('已保存，留空则不修改').inputValue(), '')
  }
  assert.match(await field('网址').first().inputValue(), /\/index\/$/)
})

test('a wipe needs the exact phrase, unlocks the unit, and can be undone', async () => {
  await app.storeSchool(school)
  await openSettings('危险操作')
  await press('清空主要业务数据')
  await press('执行清空', box)
  await box.getByRole('textbox').fill('确认清空 ')
  await press('执行', box)
  await box.getByText('输入不正确，操作已取消').waitFor()
  await box.getByRole('textbox').fill('确认清空')
  await press('执行', box)
  await expectToast('共 5 行；页面列明的保留数据未清空')
  await showTab('单位信息')
  await field('单位全称').fill('可以改了')

  await showTab('备份与恢复')
  await dialog.getByRole('radiogroup').getByText('回收站').click()
  for (const counts of ['已恢复 5 行，冲突 0 行', '已恢复 0 行，冲突 5 行']) {
    await press('恢复', dialog.getByRole('row', { name: '一键清空' }))
    await press('恢复', box)
    await expectToast(counts)
  }
})

test('diagnostics mode adds its tab; Esc closes only the box', async () => {
  await openSettings('危险操作')
  await press('开启诊断模式')
  await box.getByPlaceholder('密码').press('Escape')
  await box.waitFor({ state: 'hidden' })
  await page.mouse.click(4, 360)
  assert.equal(await dialog.getByRole('tab').count(), 9)

  await press('开启诊断模式')
  await box.getByPlaceholder('密码').fill(DIAGNOSTICS_CODE)
  await press('开启', box)
  await expectToast('诊断模式已开启')
  const tabs = await dialog.getByRole('tab').allInnerTexts()
  assert.deepEqual(tabs.slice(6), ['基础对照表', '采集助手', '关于', '危险操作'])
})

test('a lookup worksheet opens outside every module, until a tab is clicked', async () => {
  await openSettings('基础对照表')
  await press('岗位工资对照')
  await dialog.waitFor({ state: 'hidden' })
  await page.getByText('专技十二级').first().waitFor()
  const modules = page.getByRole('navigation', { name: '模块' })
  assert.equal(await modules.locator('[aria-current]').count(), 0)
  await modules.getByRole('button', { name: '一体化系统' }).click()
  await page.getByText('专技十二级').first().waitFor({ state: 'hidden' })
})
