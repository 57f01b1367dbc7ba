/*
 * Supplies the Linux side of the System interface: folders, dialogs, printers, opening files, and
 * shortcuts in the form of symbolic links.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { existsSync } from 'node:fs'
import { readlink, rm, symlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { hasDisplay } from '../browser.ts'
import type { System } from '../system.ts'
import { linuxPrinters } from './printers.ts'
import { windowDialogs } from './window-dialogs.ts'

const projectFolder = resolve(import.meta.dirname, '../../..')

export function linuxSystem(): System {
  const businessDrive = process.env.PAYROLL_BUSINESS_DRIVE ?? join(projectFolder, '.data')
  // The first of these that exists is taken; with neither, the desktop is a folder within the
  // business drive.
  const desktops = ['桌面', 'Desktop'].map((name) => join(homedir(), name))
  return {
    ...windowDialogs,
    businessDrive,
    desktop: desktops.find((folder) => existsSync(folder)) ?? join(businessDrive, 'desktop'),
    userSettings: join(homedir(), '.config', 'qinghe-payroll'),
    printers: linuxPrinters,
    openPath,

    async readShortcut(file) {
      return { target: await readlink(file) }
    },
    async writeShortcut(file, { target }) {
      // symlink fails when the path is already taken, so the old link goes first; force lets a
      // missing one pass.
      await rm(file, { force: true })
      await symlink(target, file)
    },
  }
}

/** Some openers go on for as long as the file is open; a failure shows within a moment. */
async function openPath(path: string) {
  // The answer is an error text, and an empty one means success.
  if (!hasDisplay()) return '当前没有图形界面'
  const opener = spawn('xdg-open', [path], { detached: true, stdio: 'ignore' })
  opener.unref()
  const failed = once(opener, 'exit').then(
    ([code]) => (code ? '系统没有能打开它的程序' : ''),
    () => '系统没有安装 xdg-open',
  )
  // An opener still running after 2 seconds counts as a success. The timer does not keep the
  // process alive.
  return Promise.race([failed, sleep(2000, '', { ref: false })])
}
