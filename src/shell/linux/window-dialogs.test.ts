/*
 * Opens the message box and the file chooser through window-dialogs.ts, works them as a user would
 * and checks what they answer. The tests share one temporary folder that is filled before they run
 * and removed afterwards. They rely on its exact contents, so none of them may change it.
 */
import assert from 'node:assert/strict'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { Locator } from 'playwright-core'
import { openFileChooser, openMessageBox } from './window-dialogs.ts'

const folder = mkdtempSync(join(tmpdir(), 'dialogs-'))
after(() => rmSync(folder, { recursive: true }))
// The capital ending checks that the filter ignores case, and the text file that other kinds are
// left out.
for (const name of ['一月.xlsx', '二月.XLSX', '说明.txt']) writeFileSync(join(folder, name), '')
mkdirSync(join(folder, '归档'))
writeFileSync(join(folder, '归档', '旧表.xlsx'), '')

const workbooks = { title: '选择工资表', filters: [{ name: 'Excel', extensions: ['xlsx'] }] }

/** The answer closes the page, which may be gone before the click is reported as done. */
async function answerBy(target: Locator, action: 'click' | 'dblclick' = 'click') {
  await target[action]().catch((error) => {
    // Only the error of a closed page is expected here; anything else must still fail the test.
    if (!/has been closed/.test(error.message)) throw error
  })
}

test('a message box shows its texts as text and answers the pressed button', async () => {
  const box = {
    type: 'question' as const,
    title: '恢复数据',
    message: '要恢复 <b>三月</b> 的备份吗？',
    buttons: ['恢复', '取消'],
  }
  const { page, answer } = await openMessageBox(box, false)
  // Read as markup, the <b> would be missing from the text content.
  assert.equal(await page.locator('#message').textContent(), box.message)
  await answerBy(page.getByText('取消'))
  assert.equal(await answer, 1)

  const closed = await openMessageBox(box, false)
  await closed.page.close()
  // Closing the window without pressing a button must not look like the index of one.
  assert.equal(await closed.answer, undefined)
})

test('files are chosen among the offered kinds, several at once', async () => {
  const dialog = { ...workbooks, defaultPath: folder }
  const { page, answer } = await openFileChooser(dialog, 'files', false)
  const names = await page.locator('option').allTextContents()
  // The folder comes first, with its slash. By character code 一月 would precede 二月, so the order
  // expected here is not that of plain string comparison.
  assert.deepEqual(names, ['归档/', '二月.XLSX', '一月.xlsx'])
  await page.locator('select').selectOption({ index: 1 })
  await page.locator('select').selectOption([{ index: 1 }, { index: 2 }])
  await answerBy(page.getByText('打开'))
  assert.deepEqual(await answer, [join(folder, '二月.XLSX'), join(folder, '一月.xlsx')])
})

test('a file is found in a folder below, and none is chosen by cancelling', async () => {
  const { page, answer } = await openFileChooser(
    { ...workbooks, defaultPath: folder },
    'file',
    false,
  )
  // The first option is the folder 归档, which opens in place; the next locator then waits until 旧表
  // appears in the list.
  await page.locator('option').first().dblclick()
  await answerBy(page.locator('option', { hasText: '旧表' }), 'dblclick')
  assert.deepEqual(await answer, [join(folder, '归档', '旧表.xlsx')])

  const cancelled = await openFileChooser(workbooks, 'folder', false)
  await answerBy(cancelled.page.getByText('取消'))
  // Cancelling gives an empty list, unlike the undefined of a closed message box.
  assert.deepEqual(await cancelled.answer, [])
})

test('a new file gets the missing extension and replaces another only when told so twice', async () => {
  // No entry is called just '一月', so the last part of the path becomes the suggested name and the
  // rest the folder.
  const dialog = { ...workbooks, defaultPath: join(folder, '一月') }
  const { page, answer } = await openFileChooser(dialog, 'new-file', false)
  assert.equal(await page.locator('#name').inputValue(), '一月')
  // With the extension added, the name meets the existing 一月.xlsx, so this press only changes the
  // button's text. The page stays open, hence a plain click without answerBy.
  await page.getByText('保存').click()
  await answerBy(page.getByText('替换原有文件'))
  assert.deepEqual(await answer, [join(folder, '一月.xlsx')])
})
