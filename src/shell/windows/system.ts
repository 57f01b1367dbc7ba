/*
 * Builds the Windows version of `System` from the modules beside it. Opening a path and writing a
 * shortcut go through `callWindows`, while a shortcut is read here directly from its bytes.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { System } from '../system.ts'
import { callWindows } from './calls.ts'
import { windowsDesktopFolder } from './desktop-folder.ts'
import { windowsDialogs } from './dialogs.ts'
import { startPowerShell } from './powershell.ts'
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
    // A failed call becomes an answer too, so callers get an error text either way and need not
    // catch.
    openPath: (path) => callWindows('openPath', [path]).catch((error: Error) => error.message),
    async readShortcut(file) {
      return { target: shortcutTarget(await readFile(file)) }
    },
    writeShortcut: (file, shortcut) => callWindows('writeShortcut', [file, shortcut]),
  }
}
