/*
 * Checks a request by its channel name and its arguments while isolation mode is on, and lets
 * everything pass otherwise. A channel that is listed by name or starts with a listed prefix is
 * refused whatever it carries; for the others, each path found in the arguments goes to
 * `assertDevIsolatedPath`.
 */
import { assertDevIsolatedPath, isDevIsolationMode, refuseInDevIsolation } from './isolation.ts'
import { scanArgumentPaths } from './paths-in-values.ts'

/** Requests that reach outside, or open or replace files. */
const DEV_DENIED_CHANNELS = new Set([
  'history-salary:sync-missing',
  'history-salary:resync-period',
  'import-watcher:open-folder',
  'reimbursement:invoice:startWatch',
  'reimbursement:invoice:scanWatchDir',
  'backup:restore-full',
  'system:wipe-all',
  'worksheet:save-fields',
  'app:open-path',
  'salary-output:open-period-folder',
  'reimbursement:export:openFile',
  'reimbursement:invoice:openFile',
  'reimbursement:reimbursement:openBatchReport',
  'print:current-view',
  'monthly-payroll:print-salary-html',
  'reimbursement:print:currentView',
  'temporary-payroll:print-report',
  'reimbursement:reimbursement:prepareBatchImportPush',
  'reimbursement:reimbursement:markBatchImportPushResult',
  'monthly-payroll:record-push-file-result',
])
/**
 * Compared with the start of the name only: 'external-site' without a colon also covers
 * 'external-site-cred:set', while 'sync:' does not reach 'history-salary:sync-missing', which
 * needs its entry above.
 */
const DEV_DENIED_CHANNEL_PREFIXES = [
  'sync:',
  'integration:',
  'automation:',
  'external-site',
  'push-log:',
  'travel-reimb:',
  'reimbursement:mobileSync:',
  'reimbursement:integration:',
]

/** Refuses what a developer's run must not do, and every path that leaves its own folder. */
export function checkDevIsolatedCall(channel: string, values: readonly unknown[] = []) {
  if (!isDevIsolationMode()) return
  if (isDeniedChannel(channel)) refuseInDevIsolation(channel)
  scanArgumentPaths(values, assertDevIsolatedPath)
}

export function isDeniedChannel(channel: string): boolean {
  return (
    DEV_DENIED_CHANNELS.has(channel) ||
    DEV_DENIED_CHANNEL_PREFIXES.some((prefix) => channel.startsWith(prefix))
  )
}
