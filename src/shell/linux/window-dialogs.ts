/*
 * Shows message boxes and file choosers as small browser windows, each with a temporary profile
 * folder of its own. A dialog is built in a fixed order: the window opens with `answerDialog`
 * exposed to its page, the markup goes in, and a fill function then runs inside the page with the
 * dialog's data. The answer settles when the page calls `answerDialog` or the window closes, and
 * that also ends the browser context and removes the profile. Without a display, `windowDialogs`
 * opens nothing and falls back to a cancelled or sole answer, or throws.
 */
import { addAbortListener } from 'node:events'
import { mkdtemp, readdir, rm } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { dirname, extname, join, resolve } from 'node:path'
import type { Page } from 'playwright-core'
import { type BrowserWindowOptions, hasDisplay, openBrowserWindow } from '../browser.ts'
import { startPlace } from '../start-place.ts'
import type { Dialogs } from '../system.ts'
import type { MessageBox, OpenDialog } from '../types.ts'
import {
  type FileChooser,
  type FolderView,
  filePage,
  fillFileChooser,
  fillMessage,
  messagePage,
} from './dialog-page.ts'

/** Dialogs in a window of the browser, for systems without callable dialogs of their own. */
export const windowDialogs: Dialogs = {
  async showMessageBox(box, closing) {
    const { message, buttons } = box
    // What closing the window counts as: the cancel button, or else a sole button. One button
    // gives 0; two without `cancelButton` give undefined.
    const closed = box.cancelButton ?? (buttons.length === 1 ? 0 : undefined)
    if (!hasDisplay()) {
      if (closed === undefined) throw new Error(`没有图形界面，无法询问：${message}`)
      return closed
    }
    // A question without a way out is asked again when its window is closed.
    for (;;) {
      const { page, answer } = await openMessageBox(box, true)
      // Aborting closes the page, which settles the answer as undefined and so ends the wait
      // below.
      if (closing) addAbortListener(closing, () => page.close())
      const button = (await answer) ?? closed
      // Has to precede the return: after an abort `button` may hold the fallback, which would pass
      // for the user's choice. It also keeps an aborted question from being asked again.
      closing?.throwIfAborted()
      if (button !== undefined) return button
    }
  },

  showOpenDialog: ({ chooses = 'file', ...dialog }) => chooseFiles(dialog, chooses),

  async showSaveDialog(dialog) {
    // Cancelling yields an empty list, so `path` is then undefined.
    const [path] = await chooseFiles(dialog, 'new-file')
    return path
  },
}

async function chooseFiles(dialog: Omit<OpenDialog, 'chooses'>, chooses: FileChooser['chooses']) {
  if (!hasDisplay()) {
    process.stdout.write(`没有图形界面，无法选择文件：${dialog.title}\n`)
    return []
  }
  const { answer } = await openFileChooser(dialog, chooses, true)
  return (await answer) ?? []
}

export async function openMessageBox(box: MessageBox, isVisible: boolean) {
  const dialog = await openDialog<number>({ title: box.title, width: 520, height: 300, isVisible })
  await showContent(dialog.page, box.title, messagePage)
  await dialog.page.evaluate(fillMessage, box)
  return dialog
}

export async function openFileChooser(
  { title, filters = [], defaultPath, confirmText }: Omit<OpenDialog, 'chooses'>,
  chooses: FileChooser['chooses'],
  isVisible: boolean,
) {
  // Dots are added to match what `extname` returns: `xlsx` becomes `.xlsx`, and the wildcard `*`
  // becomes `.*`.
  const extensions = filters.flatMap((filter) => filter.extensions).map((text) => `.${text}`)
  const isOffered = (name: string) =>
    !extensions.length ||
    extensions.includes('.*') ||
    extensions.includes(extname(name).toLowerCase())

  const dialog = await openDialog<string[]>({ title, width: 760, height: 560, isVisible })
  // The page can't read the disk, so it calls back into this process. When a folder is to be
  // chosen, no files are listed.
  await dialog.page.exposeFunction('listFolder', (folder: string) =>
    listFolder(folder, (name) => chooses !== 'folder' && isOffered(name)),
  )
  await showContent(dialog.page, title, filePage)
  await dialog.page.evaluate(fillFileChooser, {
    ...startPlace(defaultPath, homedir()),
    chooses,
    acceptText:
      confirmText ??
      { folder: '选择文件夹', 'new-file': '保存', file: '打开', files: '打开' }[chooses],
    extension: extensions.find((extension) => extension !== '.*') ?? '',
  })
  return dialog
}

/** `answer` is absent when the window is closed without one. */
async function openDialog<Answer>(
  window: Omit<BrowserWindowOptions, 'profileFolder'>,
): Promise<{ page: Page; answer: Promise<Answer | undefined> }> {
  const profileFolder = await mkdtemp(join(tmpdir(), 'payroll-dialog-'))
  const removeProfile = () => rm(profileFolder, { recursive: true, force: true })
  // Cleanup otherwise hangs on the answer, which doesn't exist yet if the browser fails to start.
  const page = await openBrowserWindow({ ...window, profileFolder }).catch(async (error) => {
    await removeProfile()
    throw error
  })
  const answered = Promise.withResolvers<Answer | undefined>()
  // Only the first resolve counts, so the close that follows an answer doesn't overwrite it.
  page.on('close', () => answered.resolve(undefined))
  await page.exposeFunction('answerDialog', answered.resolve)
  // The context closes first, because a running browser still uses its profile. Callers get the
  // answer only after both steps.
  const answer = answered.promise.finally(async () => {
    await page.context().close()
    await removeProfile()
  })
  return { page, answer }
}

async function showContent(page: Page, title: string, content: string) {
  await page.setContent(content)
  // Runs in the page. On a screen 1920 wide, a window 520 wide moves to x = 700.
  await page.evaluate((text) => {
    document.title = text
    moveTo((screen.availWidth - outerWidth) / 2, (screen.availHeight - outerHeight) / 2)
  }, title)
}

async function listFolder(
  path: string,
  isOffered: (fileName: string) => boolean,
): Promise<FolderView | undefined> {
  const folder = resolve(path)
  try {
    // Hidden names are dropped, folders are kept whatever the filter says, and folders sort before
    // files.
    const entries = (await readdir(folder, { withFileTypes: true }))
      .map((entry) => ({
        name: entry.name,
        path: join(folder, entry.name),
        isFolder: entry.isDirectory(),
      }))
      .filter(({ name, isFolder }) => !name.startsWith('.') && (isFolder || isOffered(name)))
      .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || a.name.localeCompare(b.name, 'zh'))
    // At the root, `dirname` returns the root itself, so `parent` equals `folder` there.
    return { folder, parent: dirname(folder), entries }
  } catch {
    // A folder that is gone or may not be read gives undefined, so the call from the page doesn't
    // reject.
    return undefined
  }
}
