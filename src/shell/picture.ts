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

export async function savePicture({ page, pageAddress }: BrowserMainWindow, file: string) {
  try {
    await page.waitForURL(pageAddress, { waitUntil: 'networkidle' })
    await page.screenshot({ path: file })
    console.info(`窗口画面已保存：${file}`)
  } catch (error) {
    console.error(`窗口画面没有保存到 ${file}`, error)
  }
}
