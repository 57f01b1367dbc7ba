/*
 * Opens real Windows dialogs, presses keys in them by window title and compares what comes back.
 * Most cases call the wrappers from here, which run each dialog in a process of its own. Where a
 * blocking call, a crippled environment or the end of the program is the subject, a second Node
 * runs an inline script, and its exit code or its windows are checked. The cases share one
 * temporary folder, filled on load and removed after the last of them.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { eventually } from '../../../../tests/support/waiting.ts'
import { isOpen, pressIn } from '../../../../tests/support/windows-keys.ts'
import type { MessageBox, OpenDialog } from '../../types.ts'
import { windowsDialogs } from '../dialogs.ts'
import { windowsSystem } from '../system.ts'

const folder = mkdtempSync(join(tmpdir(), '数据输出-'))
after(() => rmSync(folder, { recursive: true }))
/**
 * The files stay empty because the dialogs only pick them by name.
 */
const [salaries, hired, usb] = ['工资表.xlsx', '校聘.xlsx', 'usb'].map((name) => join(folder, name))
for (const file of [salaries, hired]) writeFileSync(file, '')
mkdirSync(usb)

/**
 * Starts on the way out: Enter alone answers 1, so a case that tests Esc moves the default to 0 to
 * tell the two keys apart.
 */
const question: MessageBox = {
  type: 'warning',
  title: '确认应急恢复',
  message: '将以 青禾县第一小学 的备份恢复本机业务数据。',
  buttons: ['保留原件并恢复', '取消'],
  defaultButton: 1,
  cancelButton: 1,
}

/** What a dialog answers to these keys. */
async function answerTo<Answer>(title: string, dialog: Promise<Answer>, ...keys: string[]) {
  // Both have to run at once, since the dialog's promise settles only after the keys have reached
  // its window.
  const [answer] = await Promise.all([dialog, pressIn(title, ...keys)])
  // The next dialog often has the same title, and its keys could land in this one while it is
  // still closing.
  await eventually(() => !isOpen(title))
  return answer
}

test('a box answers the pressed button, and Esc is its way out', async () => {
  const ask = (box: MessageBox, ...keys: string[]) =>
    answerTo(box.title, windowsDialogs.showMessageBox(box), ...keys)
  assert.equal(await ask(question, 'Enter'), 1)
  assert.equal(await ask(question, 'Tab', 'Enter'), 0)
  assert.equal(await ask({ ...question, defaultButton: 0 }, 'Esc'), 1)
  const withoutWayOut = { ...question, defaultButton: 0, cancelButton: undefined }
  // Without a way out no button gets the closing id, so Esc leaves the box open; Tab then moves
  // from 0 to 1 and Enter presses it.
  assert.equal(await ask(withoutWayOut, 'Esc', 'Tab', 'Enter'), 1)
})

test('where Windows names the buttons, “确定” does the deed and closing is the way out', async () => {
  const ask = async (box: MessageBox, ...keys: string[]) => {
    // `askPlainly` blocks its thread until the box is answered, which would also stop the key
    // presses here. In its own process it can block, and the index comes back as the exit code.
    const script = `
      const { askPlainly } = await import('${new URL('message-box.ts', import.meta.url)}')
      process.exit(askPlainly(0n, ${JSON.stringify(box)}))`
    const program = spawn(process.execPath, ['--input-type=module', '-e', script])
    const [exitCode] = await answerTo(box.title, once(program, 'exit'), ...keys)
    return exitCode
  }
  // Begins on the way out.
  assert.equal(await ask(question, 'Tab', 'Enter'), 0)
  assert.equal(await ask({ ...question, defaultButton: 0 }, 'Esc'), 1)
})

test('where no box can open, a notice is read in Notepad, but nothing secret', async () => {
  const tell = async (box: MessageBox) => {
    const script = `
      const { windowsDialogs } = await import('${new URL('../dialogs.ts', import.meta.url)}')
      await windowsDialogs.showMessageBox(${JSON.stringify(box)})`
    // As when a virus scanner keeps the library away.
    const env = { ...process.env, NODE_OPTIONS: '--no-addons' }
    // The option travels in the environment so that it also reaches the process that `callWindows`
    // forks, where koffi then fails to load.
    const program = spawn(process.execPath, ['--input-type=module', '-e', script], { env })
    const [exitCode] = await once(program, 'exit')
    return exitCode
  }
  const notice = { ...question, title: '程序无法启动', buttons: ['确定'] }
  assert.equal(await tell(notice), 0)
  await eventually(() => isOpen(`${notice.title}.txt - Notepad`))
  // The error is thrown again instead of being written to a file, and as nothing catches it, Node
  // exits with 1.
  assert.equal(await tell({ ...notice, isPrinted: true }), 1)
})

test('a box without buttons stays until its work is done', async () => {
  const closing = new AbortController()
  const waiting = { ...question, title: '恢复数据', buttons: [] }
  // Not awaited: with no button to press, this promise settles only through the signal.
  const box = windowsDialogs.showMessageBox(waiting, closing.signal)
  await pressIn(waiting.title, 'Enter', 'Esc')
  // A second box opens and closes meanwhile, which shows that the waiting one blocks no other.
  await answerTo(question.title, windowsDialogs.showMessageBox(question), 'Esc')
  assert.ok(isOpen(waiting.title))
  closing.abort()
  // Aborting ends the process before it has answered, so the call rejects; with no single button
  // there is no way round through Notepad.
  await assert.rejects(box)
  await eventually(() => !isOpen(waiting.title))
})

test('files and folders are chosen by their names', async () => {
  const title = '选择文件'
  const filters = [{ name: 'Excel 工作簿', extensions: ['xlsx', 'xls'] }]
  const open = (dialog: Partial<OpenDialog>, ...keys: string[]) =>
    answerTo(title, windowsDialogs.showOpenDialog({ title, filters, ...dialog }), ...keys)
  assert.deepEqual(await open({ defaultPath: salaries }, 'Enter'), [salaries])
  assert.deepEqual(await open({ defaultPath: salaries }, 'Esc'), [])
  const both = join(folder, '"工资表.xlsx" "校聘.xlsx"')
  // Several names go into the name field in quotes, and the answer keeps their order.
  assert.deepEqual(await open({ defaultPath: both, chooses: 'files' }, 'Enter'), [salaries, hired])
  // The spread types U, S and B one by one; the answer has the folder's own spelling, `usb`.
  assert.deepEqual(await open({ defaultPath: folder, chooses: 'folder' }, ...'USB', 'Enter'), [usb])

  const save = { title, filters, defaultPath: join(folder, '十二月') }
  // The name has no extension, so the first one of the first filter is added.
  assert.equal(
    await answerTo(title, windowsDialogs.showSaveDialog(save), 'Enter'),
    join(folder, '十二月.xlsx'),
  )
})

test('a dialog ends with the program, and a document that it opened does not', async () => {
  const letter = join(folder, 'letter.txt')
  writeFileSync(letter, '')
  const script = `
    const { windowsSystem } = await import('${new URL('../system.ts', import.meta.url)}')
    const { openPath, showMessageBox } = windowsSystem()
    await openPath(${JSON.stringify(letter)})
    await showMessageBox(${JSON.stringify(question)})`
  const program = spawn(process.execPath, ['--input-type=module', '-e', script])
  // Both must be open before the kill, or the later checks would prove nothing.
  await eventually(() => isOpen('letter.txt - Notepad') && isOpen(question.title))
  program.kill()
  await eventually(() => !isOpen(question.title))
  assert.ok(isOpen('letter.txt - Notepad'))
})

test('a shortcut leads to its folder', async () => {
  const { readShortcut, writeShortcut } = windowsSystem()
  const shortcut = join(folder, '数据输出.lnk')
  // A plain name: Wine has no Chinese code page, which the shortcut would be in.
  const target = tmpdir()
  await writeShortcut(shortcut, { target, workingFolder: folder, description: '打开文件夹' })
  // The strict comparison also fails if anything besides the target is read back.
  assert.deepEqual(await readShortcut(shortcut), { target })
})
