import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp, type TestApp } from '../../../tests/support/app.ts'
import { workbookBytes } from '../../../tests/support/workbooks.ts'

let app: TestApp
after(() => app?.stop())

test('the window tells what became of a dropped workbook', async () => {
  app = await startTestApp()
  const { page } = app
  await app.login()
  await page.reload()
  const notices = page.locator('header').getByRole('button', { name: '系统通知' })
  await notices.waitFor()

  const rows = [
    ['<b>车牌</b>', '颜色'],
    ['A1', '白'],
  ]
  writeFileSync(join(app.instance.importFolder, 'a.xlsx'), workbookBytes({ Sheet1: rows }))
  const toast = page.locator('.el-message--error')
  await toast.waitFor()
  assert.match(await toast.innerText(), /^导入失败：a\.xlsx：./)

  await page.getByRole('button', { name: '1 个提醒' }).click()
  await page.getByRole('button', { name: '导入失败 · a.xlsx' }).click()
  await page.getByRole('dialog', { name: '导入失败：a.xlsx' }).getByText('关闭').click()
  // The click outside also closes the list, a moment later.
  const clear = page.getByRole('button', { name: '清空' })
  await clear.waitFor({ state: 'hidden' })
  await page.getByRole('button', { name: '1 个提醒' }).click()
  await clear.click()
  await page.getByText('暂无系统通知').waitFor()
  await notices.waitFor()
})
