import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Permission } from '../../shared/app/permissions.ts'
import { IPC_POLICIES, type IpcPolicy } from '../../shared/requests/index.ts'
import { listServedChannels } from '../app/requests/frame.ts'
import { registerAppIpc } from './ipc.ts'

test('every request is answered', () => {
  registerAppIpc()
  assert.deepEqual(listServedChannels().sort(), [...IPC_POLICIES.keys()].sort())
})

/** Whoever adds a request that a mere reader may send, or lowers one to that, names it here. */
const OPEN_TO_READERS: Partial<Record<Permission | 'everybody', string[]>> = {
  everybody: [
    'app:get-version',
    'auth:forget-login',
    'auth:get-session',
    'auth:login',
    'auth:logout',
    'integration:webview-close',
    'integration:webview-close-all',
  ],
  'core.read': [
    'annual-adjustment:choose-files',
    'app:get-summary',
    'app:list-workflows',
    'app:open-path',
    'archive:list-lookup-failures',
    'automation:helper-status',
    'automation:open-debug-folder',
    'backup:list-full',
    'consistency-audit:run',
    'corrections:find-write-of-other-month',
    'external-site-cred:get',
    'external-sites:get',
    'insurance-push:parse-xlsx',
    'pivot:get-config',
    'pivot:list-configs',
    'pivot:run',
    'print:list-system-fonts',
    'recycle-bin:list-batches',
    'reimbursement:settings:get',
    'reimbursement:settings:getBatch',
    'reimbursement:settings:set',
    'retiree-housing:preview',
    'rule-library:get',
    'salary-brief:preview',
    'social-base:preview',
    'stat-report:drill',
    'stat-report:list',
    'stat-report:run',
    'sync:get-auto-settings',
    'sync:get-status',
    'sync:list-conflicts',
    'township-check:preview',
    'voucher-check-rules:get',
    'voucher-push:read-xlsx',
    'worksheet:personnel-child-records',
  ],
  'payroll.view': [
    'history-salary:get-record-raw',
    'history-salary:list-periods',
    'history-salary:query-records',
    'insurance-assessment:preview',
    'insurance-assessment:results',
    'monthly-payroll:assert-pushable',
    'monthly-payroll:find-month-left-open',
    'monthly-payroll:get-run-report',
    'monthly-payroll:get-salary-html',
    'monthly-payroll:inspect-source-periods',
    'monthly-payroll:list-runs',
    'monthly-payroll:print-settings:get',
    'monthly-payroll:print-settings:set',
    'monthly-payroll:salary-print-page-summary',
    'temporary-payroll:get-ledger',
    'temporary-payroll:get-report-html',
    'temporary-payroll:list-ledger-periods',
    'temporary-payroll:list-outputs',
    'temporary-payroll:output-bundle',
    'temporary-payroll:preview-import',
    'temporary-payroll:preview-tax',
    'worksheet:list-records',
  ],
  'reimbursement.view': [
    'reimbursement:crud:findAll',
    'reimbursement:crud:search',
    'reimbursement:invoice:findSoftDuplicates',
    'reimbursement:mobileSync:listAccounts',
    'reimbursement:mobileSync:listPending',
    'reimbursement:print:currentView',
    'reimbursement:print:listPrinters',
    'reimbursement:reimbursement:getAccountingCheckData',
    'reimbursement:reimbursement:getBatchReport',
    'reimbursement:reimbursement:listArchived',
    'reimbursement:reimbursement:listBatches',
    'reimbursement:reimbursement:listNamesakes',
    'reimbursement:reimbursement:openBatchReport',
    'travel-reimb:list',
    'travel-reimb:prepare-reimbursement',
    'travel-reimb:status',
    'travel-reimb:test',
  ],
  'portal.access': [
    'integration:webview-answer-dialog',
    'integration:webview-input',
    'integration:webview-load',
    'integration:webview-open',
    'integration:webview-picture',
    'integration:webview-run',
    'integration:webview-show',
  ],
}
const CLOSELY_GUARDED: Partial<Record<Permission, string[]>> = {
  'system.admin': [
    'system:wipe-all',
    'backup:restore-full',
    'sync:create-initial-package',
    'sync:import-initial-package',
    'sync:reset',
    'sync:resolve-conflict',
  ],
  'payroll.manage': [
    'recycle-bin:restore-batch',
    'monthly-payroll:delete-run',
    'monthly-payroll:archive-run',
    'monthly-payroll:cancel-month-close',
    'insurance-assessment:result-action',
  ],
  'reimbursement.submit': [
    'travel-reimb:confirm-reimbursement',
    'reimbursement:reimbursement:prepareBatchPackage',
    'reimbursement:reimbursement:confirmBatch',
    'reimbursement:reimbursement:listPushDoubts',
    'reimbursement:reimbursement:prepareBatchImportPush',
    'reimbursement:reimbursement:markBatchImportPushResult',
    'reimbursement:reimbursement:revertBatch',
  ],
}
const UNAUDITED = [
  'monthly-payroll:advise-on-review',
  'monthly-payroll:describe-portal-records',
  'monthly-payroll:explain-newer-sources',
  'monthly-payroll:list-backpay-remarks',
  'reimbursement:invoice:attachFileToRecord',
  'reimbursement:invoice:getPendingFiles',
  'reimbursement:invoice:getWatchDir',
  'reimbursement:invoice:openFile',
  'reimbursement:invoice:quarantineFromWatch',
  'reimbursement:invoice:removeFromWatch',
  'reimbursement:invoice:removePendingFile',
  'reimbursement:invoice:savePendingFileState',
  'reimbursement:invoice:scanWatchDir',
  'reimbursement:invoice:startWatch',
  'reimbursement:reimbursement:listPushDoubts',
]

test('just these requests are open to readers, and just these need a right to wipe, close or pay', () => {
  for (const [right, channels] of Object.entries({ ...OPEN_TO_READERS, ...CLOSELY_GUARDED }))
    assert.deepEqual(
      channelsWith(({ permission }) => (permission ?? 'everybody') === right),
      channels.sort(),
      right,
    )
})

test('whatever needs more than a reader’s right leaves a trace in the audit log', () => {
  const isTraceless = ({ permission, audit }: IpcPolicy) =>
    !audit && !((permission ?? 'everybody') in OPEN_TO_READERS)
  assert.deepEqual(channelsWith(isTraceless), UNAUDITED)
})

function channelsWith(isMeant: (policy: IpcPolicy) => boolean): string[] {
  return [...IPC_POLICIES].flatMap(([channel, policy]) => (isMeant(policy) ? channel : [])).sort()
}
