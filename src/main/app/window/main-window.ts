import path from 'node:path'
import type { MainWindow } from '../../../shell/types.ts'
import { diagnosticsCodeHash, registerTrustedMainWindow } from '../auth/index.ts'
import { isDevIsolationMode, isolatedWindowOptions } from '../development/index.ts'
import { shell } from '../environment.ts'
import { appInstance } from '../instance/index.ts'
import { getPortalOrigin } from '../sites/index.ts'

let mainWindowRef: MainWindow | undefined

export async function createMainWindow(): Promise<MainWindow> {
  const instance = appInstance()
  mainWindowRef = await shell().openMainWindow({
    title: instance.displayName,
    followsPageTitle: true,
    width: 1280,
    height: 820,
    minWidth: 1100,
    minHeight: 720,
    isMaximized: true,
    icon: path.join(shell().folders.resources, 'installer', 'assets', 'app-icon.ico'),
    bridgeArguments: [
      bridgeArgument('instance-summary', JSON.stringify(instance)),
      bridgeArgument('diagnostics-code', diagnosticsCodeHash()),
      bridgeArgument('portal-origin', getPortalOrigin()),
      bridgeArgument('scan-default-password', process.env.PAYROLL_SCAN_DEFAULT_PASSWORD),
    ].flat(),
    reportsPageErrors: isDevIsolationMode(),
    ...isolatedWindowOptions(),
  })
  registerTrustedMainWindow(mainWindowRef)
  return mainWindowRef
}

/** The one window of the program, once it is open. */
export function mainWindow(): MainWindow | undefined {
  return mainWindowRef?.isDestroyed ? undefined : mainWindowRef
}

function bridgeArgument(name: string, value: string | undefined): string[] {
  return value === undefined ? [] : [`--payroll-${name}=${encodeURIComponent(value)}`]
}
