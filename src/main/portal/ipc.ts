import { groupedRequests, requests } from '../../shared/requests/index.ts'
import { shell } from '../app/environment.ts'
import { handle } from '../app/requests/index.ts'
import { withData } from '../reimbursement/index.ts'
import {
  collectIntegrationLoginKey,
  getAutomationHelperStatus,
  openAutomationDebugFolder,
} from './automation-helper.ts'
import { drainAllFrames, execInAllFrames } from './frames.ts'
import { computeLocalSalarySummary } from './local-summary.ts'
import { readInsuranceFile, readVoucherFile } from './push-files.ts'
import { detachPortalRecording, drainRecordingEvents, startPortalRecording } from './recorder.ts'
import { captureRecordingScreenshot, saveRecording } from './recording-files.ts'
import {
  exportRuleLibraryToFile,
  importRuleLibraryFromFile,
  loadAutoVoucherGenerateRules,
  loadUnifiedRuleLibrary,
  loadVoucherCheckRules,
  resetUnifiedRuleLibrary,
  saveUnifiedRuleLibrary,
} from './rule-library.ts'
import { closeAllWebviews, closeWebview, openWebview, portalWebview, webview } from './views.ts'

export function registerIntegrationIpc() {
  registerRuleLibraryIpc()
  handle(requests.openWebview, openWebview)
  handle(requests.loadWebview, (id) => webview(id).load())
  handle(requests.showWebview, (id, size) => webview(id).show(size))
  handle(requests.nextWebviewPicture, (id) => webview(id).nextPicture())
  handle(requests.sendWebviewInput, (id, inputs) => webview(id).sendInput(inputs))
  handle(requests.answerWebviewDialog, (id, ...answer) => webview(id).answerDialog(...answer))
  handle(requests.runWebviewScript, (id, script) => portalWebview(id).run(script))
  handle(requests.closeWebview, closeWebview)
  handle(requests.closeAllWebviews, closeAllWebviews)
  handle(requests.execInAllPortalFrames, execInAllFrames)
  handle(requests.drainAllPortalFrames, drainAllFrames)
  handle(requests.startPortalNativeRecording, startPortalRecording)
  handle(requests.drainPortalNativeRecording, drainRecordingEvents)
  handle(requests.stopPortalNativeRecording, detachPortalRecording)
  handle(requests.capturePortalRecordingScreenshot, captureRecordingScreenshot)
  handle(requests.savePortalRecording, saveRecording)
  handle(requests.getAutomationHelperStatus, getAutomationHelperStatus)
  handle(requests.collectIntegrationLoginKey, collectIntegrationLoginKey)
  handle(requests.openAutomationDebugFolder, openAutomationDebugFolder)
  handle(requests.openIntegrationExternal, openInSystemBrowser)
  handle(requests.readVoucherXlsx, ({ filePath }) => readVoucherFile(filePath))
  handle(requests.parseInsuranceImportXlsx, ({ filePath }) => readInsuranceFile(filePath))
  handle(requests.getSalaryQuotaMatchLocalSummary, computeLocalSalarySummary)
}

function registerRuleLibraryIpc() {
  handle(requests.getRuleLibrary, loadUnifiedRuleLibrary)
  handle(requests.setRuleLibrary, saveUnifiedRuleLibrary)
  handle(requests.resetRuleLibrary, resetUnifiedRuleLibrary)
  handle(requests.exportRuleLibrary, exportRuleLibraryToFile)
  handle(requests.importRuleLibrary, importRuleLibraryFromFile)
  handle(requests.getVoucherCheckRuleLibrary, loadVoucherCheckRules)
  handle(
    groupedRequests.settings.getAutoVoucherGenerateRuleLibrary,
    withData(loadAutoVoucherGenerateRules),
  )
}

async function openInSystemBrowser(address: string) {
  const url = URL.parse(address)
  if (!url) throw new Error(`无法打开外部链接：URL 非法（${String(address).slice(0, 200)}）`)
  if (url.protocol !== 'http:' && url.protocol !== 'https:')
    throw new Error(`已拒绝打开非 http/https 链接：${url.protocol}`)
  const problem = await shell().openPath(url.href)
  if (problem) throw new Error(`外部浏览器打开失败：${problem}`)
}
