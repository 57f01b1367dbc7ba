import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { readlink, rm, symlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { join, resolve } from 'node:path'
import { hasDisplay } from '../browser.ts'
import type { System } from '../system.ts'
import { windowDialogs } from './window-dialogs.ts'

const projectFolder = resolve(import.meta.dirname, '../../..')

export function linuxSystem(): System {
  const businessDrive = process.env.PAYROLL_BUSINESS_DRIVE ?? join(projectFolder, '.data')
  const desktops = ['桌面', 'Desktop'].map((name) => join(homedir(), name))
  return {
    ...windowDialogs,
    businessDrive,
    desktop: desktops.find((folder) => existsSync(folder)) ?? join(businessDrive, 'desktop'),
    userSettings: join(homedir(), '.config', 'qinghe-payroll'),
    openPath,

    async readShortcut(file) {
      return { target: await readlink(file) }
    },
    async writeShortcut(file, { target }) {
      await rm(file, { force: true })
      await symlink(target, file)
    },
  }
}

function openPath(path: string) {
  if (!hasDisplay()) return Promise.resolve('当前没有图形界面')
  return new Promise<string>((answer) => {
    const opener = spawn('xdg-open', [path], { stdio: 'ignore' })
    opener.on('error', () => answer('系统没有安装 xdg-open'))
    opener.on('exit', (code) => answer(code ? '系统没有能打开它的程序' : ''))
  })
}
