import type { Shell } from '../../../shell/types.ts'
import { configuredUsers, prepareAccessSettings } from '../auth/index.ts'
import { getDatabase } from '../database/index.ts'
import { shell as currentShell, useShell } from '../environment.ts'
import {
  appInstance,
  ensureBusinessFolders,
  ensureDesktopShortcuts,
  probeBusinessRoot,
} from '../instance/index.ts'
import { mirrorConsole, writeLog } from '../log/index.ts'
import { answerRequest } from '../requests/index.ts'
import { createMainWindow, mainWindow } from '../window/index.ts'
import { registerAppIpc } from './core-requests.ts'
import { explain, required, StartStopped } from './failures.ts'

/** Everything from the program's first moment to its open window; a start that can't go on quits. */
export async function startProgram(shell: Shell): Promise<void> {
  useShell(shell)
  try {
    const probe = probeBusinessRoot()
    if (!(await shell.obtainSingleInstance())) return shell.quit()
    shell.on('second-instance', () => mainWindow()?.focus())
    shell.on('all-windows-closed', () => shell.quit())

    if (probe.reason === 'failed') await refuseWithoutBusinessRoot(probe.message)
    await openProgram(shell)
  } catch (error) {
    if (!(error instanceof StartStopped)) await explainUnexpected(error)
    shell.quit()
  }
}

/** Each step begins when the one before it has ended, unless its name says otherwise. */
async function openProgram(shell: Shell) {
  mirrorConsole()
  writeLog('info', 'startup', `应用启动 ${appInstance().displayName} v${shell.programVersion}`)
  ensureBusinessFolders()
  await ensureDesktopShortcuts()
  await openDatabase()
  await registerRequests()
  await prepareAccessSettings({ needsLoginPassword: !configuredUsers() })
  shell.answerRequests(answerRequest)
  await createMainWindow()
}

async function refuseWithoutBusinessRoot(reason = '无法创建数据目录。') {
  await explain(
    `${appInstance().displayName}无法启动`,
    reason,
    '目录位置是固定的，程序不会自动换到别处——换了会把数据劈成两份。',
  )
  throw new StartStopped()
}

function openDatabase() {
  return required(getDatabase, 'startup', '数据库初始化失败', (reason) =>
    explain('需要恢复业务数据', `工资数据库无法打开：${reason}`),
  )
}

function registerRequests() {
  return required(registerAppIpc, 'startup', '业务模块初始化失败', (reason) =>
    explain(
      '业务模块初始化失败',
      '报账数据库升级或基础数据初始化失败，程序无法继续运行。',
      reason,
      '请保留当前数据，不要反复操作；排除磁盘或数据库问题后重试。',
    ),
  )
}

async function explainUnexpected(error: unknown) {
  writeLog('fatal', 'startup', '启动失败', error)
  await explain(
    `${currentShell().programName}无法启动`,
    error instanceof Error ? error.message : String(error),
  )
}
