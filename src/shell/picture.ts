import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import type { BrowserMainWindow } from './main-window.ts'

/** The file named by `--picture`, into which the window's first sight is saved. */
export function pictureFile(startArguments: readonly string[]) {
  const { values } = parseArgs({
    args: [...startArguments],
    options: { picture: { type: 'string' } },
    strict: false,
  })
  return typeof values.picture === 'string' ? resolve(values.picture) : undefined
}

/** Answers in the terminal that asked for it; the console writes only to the log by then. */
export async function savePicture({ page, pageAddress }: BrowserMainWindow, file: string) {
  try {
    await page.waitForURL(pageAddress, { waitUntil: 'networkidle' })
    await page.screenshot({ path: file })
    process.stdout.write(`窗口画面已保存：${file}\n`)
  } catch (error) {
    process.stderr.write(`窗口画面没有保存到 ${file}：${error}\n`)
  }
}
