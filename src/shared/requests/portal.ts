/*
 * Declares the requests between the program's pages and the portal: running code in portal frames,
 * recording a portal session, reading push files, and keeping the rule library. Several methods
 * take separate arguments while their handler expects one object; for these the entry gives both
 * signatures and a function that turns the first into the second. Recording has an order: start it
 * under a session id, drain events with the same id while it runs, then stop it with that id.
 * Rules are read with `core.read`, while changing them needs `payroll.edit`.
 */
import type { AutomationHelperResult, AutomationHelperStatus } from '../portal/automation-helper.ts'
import type {
  PortalFrameDrainResult,
  PortalFrameExecRequest,
  PortalFrameExecResult,
} from '../portal/frames.ts'
import type { LocalSalarySummary } from '../portal/local-summary.ts'
import type { InsuranceFileReadResult, VoucherFileReadResult } from '../portal/push-files.ts'
import type {
  RecordedEvents,
  RecordingRequest,
  RecordingSaved,
  RecordingStarted,
  RecordingStartRequest,
  ScreenshotOptions,
  ScreenshotTaken,
} from '../portal/recording.ts'
import type { VoucherCheckRuleLibrary } from '../portal/rules/check-rules.ts'
import type { RuleLibraryFileResult, UnifiedRuleLibrary } from '../portal/rules/library.ts'
import { request } from './request.ts'

/**
 * The converting functions return an array because it is the handler's argument list:
 * `execInAllPortalFrames(7, 'x')` arrives as the single argument `{ webContentsId: 7, code: 'x'
 * }`. A changed parameter must be changed in both signatures and in that function. For screenshots
 * the options are spread last, so a `webContentsId` among them would override the first argument.
 * `stopPortalNativeRecording` returns `RecordedEvents` just as a drain does, so its answer must be
 * kept along with the drained ones. Both all-frames requests set `isOutsideOperations`, like
 * `authForgetLogin`. Recording requests and the rule library export are marked `restricted`.
 */
export const portalRequests = {
  getAutomationHelperStatus: request<() => AutomationHelperStatus>('automation:helper-status', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  collectIntegrationLoginKey: request<() => AutomationHelperResult>(
    'automation:collect-login-key',
    {
      module: 'payroll',
      permission: 'payroll.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  openAutomationDebugFolder: request<() => string>('automation:open-debug-folder', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  getSalaryQuotaMatchLocalSummary: request<() => LocalSalarySummary>(
    'salary-quota-match:local-summary',
    {
      module: 'automation',
      permission: 'automation.execute',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  openIntegrationExternal: request<(address: string) => void>('integration:open-external', {
    module: 'automation',
    permission: 'automation.execute',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  execInAllPortalFrames: request<
    (webContentsId: number, code: string) => PortalFrameExecResult,
    (request: PortalFrameExecRequest) => PortalFrameExecResult
  >(
    'integration:exec-in-all-frames',
    {
      isOutsideOperations: true,
      module: 'automation',
      permission: 'automation.execute',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
    (webContentsId, code) => [{ webContentsId, code }],
  ),
  drainAllPortalFrames: request<
    (webContentsId: number, code: string) => PortalFrameDrainResult,
    (request: PortalFrameExecRequest) => PortalFrameDrainResult
  >(
    'integration:drain-all-frames',
    {
      isOutsideOperations: true,
      module: 'automation',
      permission: 'automation.execute',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
    (webContentsId, code) => [{ webContentsId, code }],
  ),
  savePortalRecording: request<
    (json: string, defaultFileName?: string) => RecordingSaved,
    (request: { json: string; defaultFileName?: string }) => RecordingSaved
  >(
    'integration:save-recording',
    {
      module: 'automation',
      permission: 'automation.record',
      audit: true,
      sensitiveLevel: 'restricted',
    },
    (json, defaultFileName) => [{ json, defaultFileName }],
  ),
  capturePortalRecordingScreenshot: request<
    (webContentsId: number, options: ScreenshotOptions) => ScreenshotTaken,
    (request: ScreenshotOptions & { webContentsId: number }) => ScreenshotTaken
  >(
    'integration:capture-recording-screenshot',
    {
      module: 'automation',
      permission: 'automation.record',
      audit: true,
      sensitiveLevel: 'restricted',
    },
    (webContentsId, options) => [{ webContentsId, ...options }],
  ),
  startPortalNativeRecording: request<
    (sessionId: string, webContentsIds: number[], installCode: string) => RecordingStarted,
    (request: RecordingStartRequest) => RecordingStarted
  >(
    'integration:native-recorder-start',
    {
      module: 'automation',
      permission: 'automation.record',
      audit: true,
      sensitiveLevel: 'restricted',
    },
    (sessionId, webContentsIds, installCode) => [{ sessionId, webContentsIds, installCode }],
  ),
  drainPortalNativeRecording: request<
    (sessionId: string) => RecordedEvents,
    (request: RecordingRequest) => RecordedEvents
  >(
    'integration:native-recorder-drain',
    {
      module: 'automation',
      permission: 'automation.record',
      audit: true,
      sensitiveLevel: 'restricted',
    },
    (sessionId) => [{ sessionId }],
  ),
  stopPortalNativeRecording: request<
    (sessionId: string) => RecordedEvents,
    (request: RecordingRequest) => RecordedEvents
  >(
    'integration:native-recorder-stop',
    {
      module: 'automation',
      permission: 'automation.record',
      audit: true,
      sensitiveLevel: 'restricted',
    },
    (sessionId) => [{ sessionId }],
  ),
  parseInsuranceImportXlsx: request<
    (filePath: string) => InsuranceFileReadResult,
    (request: { filePath: string }) => InsuranceFileReadResult
  >(
    'insurance-push:parse-xlsx',
    { module: 'core', permission: 'core.read', sensitiveLevel: 'internal' },
    (filePath) => [{ filePath }],
  ),
  readVoucherXlsx: request<
    (filePath: string) => VoucherFileReadResult,
    (request: { filePath: string }) => VoucherFileReadResult
  >(
    'voucher-push:read-xlsx',
    { module: 'core', permission: 'core.read', sensitiveLevel: 'internal' },
    (filePath) => [{ filePath }],
  ),
  getVoucherCheckRuleLibrary: request<() => VoucherCheckRuleLibrary>('voucher-check-rules:get', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  getRuleLibrary: request<() => UnifiedRuleLibrary>('rule-library:get', {
    module: 'core',
    permission: 'core.read',
    sensitiveLevel: 'internal',
  }),
  setRuleLibrary: request<(library: UnifiedRuleLibrary) => UnifiedRuleLibrary>('rule-library:set', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  resetRuleLibrary: request<() => UnifiedRuleLibrary>('rule-library:reset', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  exportRuleLibrary: request<() => RuleLibraryFileResult>('rule-library:export', {
    module: 'payroll',
    permission: 'payroll.export',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  importRuleLibrary: request<() => RuleLibraryFileResult>('rule-library:import', {
    module: 'payroll',
    permission: 'payroll.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
}
