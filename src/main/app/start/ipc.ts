import { mkdir } from 'node:fs/promises'
import { parsePeriodParts } from '../../../shared/periods.ts'
import { requests } from '../../../shared/requests/index.ts'
import { registerBackupIpc } from '../../backup/index.ts'
import { readAppSummary } from '../../worksheets/definitions/index.ts'
import { registerWorksheetIpc } from '../../worksheets/index.ts'
import { registerImportWatcherIpc } from '../../worksheets/watch/index.ts'
import { registerWorkflowIpc } from '../../worksheets/workflows/index.ts'
import { getAuthSession, loginUser, logoutUser } from '../auth/index.ts'
import { shell } from '../environment.ts'
import { resolveSalaryOutputPeriodFolder } from '../instance/index.ts'
import { appendPushLog, openPushLogFolder, writeLog } from '../log/index.ts'
import { handle } from '../requests/index.ts'
import { registerSettingsIpc } from '../settings/index.ts'
import { registerSitesIpc } from '../sites/index.ts'

/** Puts every request of the core in place. */
export function registerAppIpc() {
  handle(requests.getAppVersion, () => shell().programVersion)
  handle(requests.authGetSession, getAuthSession)
  handle(requests.authLogin, loginUser)
  handle(requests.authLogout, logoutUser)
  handle(requests.getSummary, readAppSummary)
  handle(requests.openLocalPath, (path) => shell().openPath(path))
  handle(requests.openSalaryPeriodFolder, openSalaryPeriodFolder)
  handle(requests.appendAppLog, appendPageLog)
  handle(requests.appendPushLog, appendPushLog)
  handle(requests.openPushLogFolder, openPushLogFolder)
  registerSettingsIpc()
  registerSitesIpc()
  registerWorksheetIpc()
  registerWorkflowIpc()
  registerImportWatcherIpc()
  registerBackupIpc()
}

async function openSalaryPeriodFolder(year: number, month: number): Promise<string> {
  const period = parsePeriodParts(year, month)
  if (!period) throw new Error('没有指明月份，无法打开工资文件夹')
  const folder = resolveSalaryOutputPeriodFolder(period.year, period.month)
  await mkdir(folder, { recursive: true })
  return shell().openPath(folder)
}

function appendPageLog(source: string, message: string) {
  const page = String(source || 'unknown').slice(0, 40)
  writeLog('info', `renderer:${page}`, String(message ?? '').slice(0, 2000))
}
