import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { System } from '../system.ts'
import { windowsDesktopFolder } from './desktop-folder.ts'
import { windowsDialogs } from './dialogs.ts'
import { runPowerShell, startPowerShell } from './powershell.ts'
import { windowsPrinters } from './printers.ts'
import { shortcutTarget } from './shortcut-target.ts'

export function windowsSystem(): System {
  return {
    ...windowsDialogs,
    businessDrive: 'D:\\',
    desktop: windowsDesktopFolder(),
    userSettings: join(process.env.APPDATA ?? 'C:\\', 'qinghe-payroll'),
    printers: windowsPrinters,

    startPowerShell,
    openPath: (path) =>
      runPowerShell('open-path', { path }).then(
        () => '',
        (error: Error) => error.message,
      ),
    async readShortcut(file) {
      return { target: shortcutTarget(await readFile(file)) }
    },
    async writeShortcut(file, shortcut) {
      await runPowerShell('write-shortcut', { file, ...shortcut })
    },
  }
}
