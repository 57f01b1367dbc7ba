import { existsSync } from 'node:fs'
import { mkdir, readdir, rm } from 'node:fs/promises'
import path from 'node:path'
import { isDevIsolationMode } from '../development/index.ts'
import { shell } from '../environment.ts'
import { ensureBusinessFolders } from './folders.ts'
import { appInstance } from './instance.ts'

/** Keeps the two folders of daily use on the desktop. A shortcut that can't be kept stops nothing. */
export async function ensureDesktopShortcuts() {
  if (isDevIsolationMode()) return
  ensureBusinessFolders()
  const { businessImportRoot, dataOutputRoot, displayName, shortcutSuffix } = appInstance()
  try {
    await mkdir(shell().folders.desktop, { recursive: true })
    await removeStaleShortcuts(shortcutSuffix)
    for (const [name, target] of [
      ['数据导入', businessImportRoot],
      ['数据输出', dataOutputRoot],
    ] as const)
      await ensureShortcut(`${name}${shortcutSuffix}`, target, `打开${displayName}${name}文件夹`)
  } catch (error) {
    console.warn('桌面快捷方式没有更新', error)
  }
}

async function removeStaleShortcuts(suffix: string) {
  const { desktop } = shell().folders
  const names = [`数据导入${suffix}`, `工资数据${suffix}`]
  const isStale = (entry: string) =>
    entry === `工资数据${suffix}.lnk` ||
    (entry.endsWith('.lnk') &&
      names.some((name) => entry.startsWith(`${name} (`) || entry.startsWith(`${name} - `)))
  const entries = await readdir(desktop).catch(() => [])
  for (const entry of entries.filter(isStale)) await removed(path.join(desktop, entry))
}

async function ensureShortcut(name: string, target: string, description: string) {
  const file = path.join(shell().folders.desktop, `${name}.lnk`)
  if (existsSync(file)) {
    const present = await shell()
      .readShortcut(file)
      .catch(() => undefined)
    if (present && comparable(present.target) === comparable(target)) return
    if (!(await removed(file))) return
  }
  const workingFolder = path.dirname(target)
  await shell().writeShortcut(file, { target, workingFolder, description })
}

async function removed(file: string): Promise<boolean> {
  return rm(file).then(
    () => true,
    () => false,
  )
}

function comparable(target: string): string {
  return path.normalize(target).toLowerCase()
}
