/*
 * Reads and writes text with navigator.clipboard inside the open page. The page is looked up at
 * each call, so a call before the window exists rejects.
 */
import type { Page } from 'playwright-core'
import type { Clipboard } from './types.ts'

/** The system's clipboard, reached through the window. */
export function windowClipboard(openPage: () => Page | undefined): Clipboard {
  const page = () => {
    const open = openPage()
    if (!open) throw new Error('窗口尚未打开，无法使用剪贴板')
    return open
  }
  return {
    readText: async () => page().evaluate(() => navigator.clipboard.readText()),
    writeText: async (text) =>
      page().evaluate((value) => navigator.clipboard.writeText(value), text),
  }
}
