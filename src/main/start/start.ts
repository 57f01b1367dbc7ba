import { explainDatabaseTrouble } from '../../shared/app/database-troubles.ts'
import { messageOf } from '../../shared/text.ts'
import type { Shell } from '../../shell/types.ts'
import { prepareLoginUsers } from '../app/auth/index.ts'
import { getDatabase, transact, useSchemaSteps } from '../app/database/index.ts'
import { isDevIsolationMode, resolveDevDataRoot, scanDevTree } from '../app/development/index.ts'
import { useShell } from '../app/environment.ts'
import {
  appInstance,
  ensureBusinessFolders,
  ensureDesktopShortcuts,
  probeBusinessRoot,
} from '../app/instance/index.ts'
import { mirrorConsole, writeLog, writeToLogOnly } from '../app/log/index.ts'
import { answerRequest } from '../app/requests/index.ts'
import { readRestoreMaintenanceRequirement } from '../app/restore-marker/index.ts'
import { createMainWindow, mainWindow } from '../app/window/index.ts'
import {
  offerEmergencyRestore,
  runDailyAutoBackup,
  runScheduledRestoreAtStartup,
} from '../backup/index.ts'
import { startImportWatcher } from '../import-folder/index.ts'
import { registerSafeFileProtocol } from '../invoices/index.ts'
import { prepareReimbursementTables } from '../reimbursement/index.ts'
import { ensureSyncTableRegistry, startUnifiedSync } from '../sync/index.ts'
import { failInterruptedVoucherPushes } from '../temp-payroll/outputs/index.ts'
import { startMobileSyncServer, stopMobileSyncServer } from '../travel-mobile/phone/index.ts'
import { loadTravelServiceSettings } from '../travel-mobile/travel/index.ts'
import { applyTownshipAllowanceYearlyIncrement } from '../worksheets/township/index.ts'
import { attempt, explain, required, StartStopped } from './failures.ts'
import { registerAppIpc } from './ipc.ts'
import { SCHEMA_STEPS } from './schema-steps.ts'

/** From the program's first moment to its open window. A start that can't go on says why and quits. */
export async function startProgram(shell: Shell): Promise<void> {
  useShell(shell)
  useSchemaSteps(SCHEMA_STEPS)
  try {
    if (isDevIsolationMode()) scanDevTree(resolveDevDataRoot())
    const { reason, message } = probeBusinessRoot()
    if (!(await shell.obtainSingleInstance())) return shell.quit()
    shell.on('second-instance', () => mainWindow()?.focus())
    shell.on('all-windows-closed', () => shell.quit())
    shell.on('before-quit', stopMobileSyncServer)

    if (reason === 'failed') await refuseWithoutBusinessRoot(message)
    await openProgram(shell)
  } catch (error) {
    process.exitCode = 1
    if (!(error instanceof StartStopped)) await explainUnexpected(shell, error)
    shell.quit()
  }
}

/** Each step begins when the one before it has ended; `void` ones run on beside the others. */
async function openProgram(shell: Shell) {
  // First, so that no process started from here inherits the service's key.
  await attempt(loadTravelServiceSettings, '差旅登记服务的设置没有记住')
  await refuseUnfinishedRestore()
  if (await runScheduledRestoreAtStartup()) return
  mirrorConsole()
  writeLog('info', 'startup', `应用启动 ${appInstance().displayName} v${shell.programVersion}`)
  ensureBusinessFolders()
  void attempt(ensureDesktopShortcuts, '桌面快捷方式没有更新')
  registerSafeFileProtocol()
  await openDatabase()
  await attempt(raiseTownshipAllowances, '乡镇补贴年度递增检查失败')
  void attempt(runDailyAutoBackup, '每日自动备份失败')
  await registerRequests()
  await prepareLoginUsers()
  shell.answerRequests(answerRequest)
  await createMainWindow()
  if (!isDevIsolationMode()) writeToLogOnly()
  await verifySyncTables()
  await prepareSync()
  await attempt(failInterruptedVoucherPushes, '中断的校聘凭证推送没有登记为失败')
  void startPhoneReceiver()
  if (!isDevIsolationMode()) void attempt(startImportWatcher, 'Excel 导入监听启动失败')
}

async function refuseWithoutBusinessRoot(message = '无法创建数据目录。') {
  await explain(
    `${appInstance().displayName}无法启动`,
    message,
    '目录位置是固定的，程序不会自动换到别处——换了会把数据劈成两份。',
  )
  throw new StartStopped()
}

async function refuseUnfinishedRestore() {
  const maintenance = readRestoreMaintenanceRequirement()
  if (!maintenance) return
  const { message, safetyBackupPath } = maintenance
  await offerRestore(`数据恢复未完成：${message}\n\n原安全备份或原件位置：${safetyBackupPath}`)
  throw new StartStopped()
}

function openDatabase() {
  return required(
    getDatabase,
    'startup',
    '数据库初始化失败',
    (reason) => explainTrouble(reason) ?? offerRestore(`工资数据库无法打开：${reason}`),
  )
}

/** A developer's run restores nothing, but says what is wrong all the same. */
function offerRestore(message: string): Promise<void> {
  return isDevIsolationMode()
    ? explain('需要恢复业务数据', message)
    : offerEmergencyRestore(message)
}

async function raiseTownshipAllowances() {
  const { applied, year, affectedRows, warnings } = await applyTownshipAllowanceYearlyIncrement()
  if (!applied) return
  console.info(`乡镇补贴年度递增已执行：${year}，影响 ${affectedRows} 行`)
  for (const warning of warnings) console.info(`乡镇补贴年度递增提醒：${warning}`)
}

function registerRequests() {
  const register = () => prepareReimbursementTables().then(registerAppIpc)
  return required(register, 'startup', '业务模块初始化失败', (reason) =>
    explainDatabaseStep(
      reason,
      '业务模块初始化失败',
      '报账数据库升级或基础数据初始化失败，程序无法继续运行。',
      reason,
      '请保留当前数据，不要反复操作；排除磁盘或数据库问题后重试。',
    ),
  )
}

function verifySyncTables() {
  return required(checkSyncTables, 'sync-registry', '同步表登记校验失败，程序已停止', (reason) =>
    explainDatabaseStep(
      reason,
      '数据同步登记不完整',
      '发现数据库中有尚未明确同步规则的数据表，程序已停止，避免两台电脑的数据出现遗漏。',
      reason,
      '请升级到修复版本后重试。',
    ),
  )
}

function prepareSync() {
  return required(
    startUnifiedSync,
    'sync-runtime',
    '同步基础设施初始化失败，程序已停止',
    (reason) =>
      explainDatabaseStep(
        reason,
        '数据同步初始化失败',
        '同步结构或变更采集保护未能完整启动，程序已停止，避免两台电脑出现漏同步。',
        reason,
        '请升级或修复数据库问题后重试。',
      ),
  )
}

/** Most installations have no receiver, and do well without. */
async function startPhoneReceiver() {
  if (isDevIsolationMode())
    return writeLog('info', 'mobile-sync', '跳过手机扫码同步服务（报账功能未启用）')
  await startMobileSyncServer().catch((error) =>
    writeLog('warn', 'mobile-sync', '手机扫码同步服务启动失败', error),
  )
}

function explainDatabaseStep(reason: string, title: string, ...paragraphs: string[]) {
  return explainTrouble(reason) ?? explain(title, ...paragraphs)
}

/** A full disk or a lock fails whichever step writes first, and is no fault of that step. */
function explainTrouble(reason: string): Promise<void> | undefined {
  const trouble = explainDatabaseTrouble(reason)
  if (trouble)
    return explain(`${appInstance().displayName}无法启动`, `${trouble}。数据没有损坏，不需要恢复。`)
}

async function checkSyncTables() {
  const { counts } = await transact((db) => ensureSyncTableRegistry(db, { strict: true }))
  const { sync, local, derived } = counts
  const text = `同步表登记校验完成：同步 ${sync}、本地 ${local}、派生 ${derived}`
  writeLog('info', 'sync-registry', text)
}

async function explainUnexpected(shell: Shell, error: unknown) {
  writeLog('fatal', 'startup', '启动失败', error)
  await explain(`${shell.programName}无法启动`, messageOf(error))
}
