/*
 * Defines the reimbursement requests as groups of definitions, one level deeper than a flat table,
 * with the group name repeated as the second part of the channel. Each call answers with an
 * `Envelope` or a `DataEnvelope`, so a page has to open the envelope before it uses the result. A
 * file import goes from choosing a file through its headers and a preview to `execute`. A batch
 * goes from preparation to confirmation, and its number then keys the report, push and revert
 * requests. The definitions hold no state, so whatever one step yields must be handed to the next
 * by the caller.
 */
import type { AutoVoucherGenerateRuleLibrary } from '../portal/rules/generation-rules.ts'
import type { Printer, PrintOptions } from '../print/printers.ts'
import type {
  ArchivedInvoiceFilter,
  BatchOverrides,
  BatchPushResultReport,
  BatchRevertResult,
  BatchSummary,
  BatchWorkbook,
  PreparedBatch,
  PreparedPackage,
  PushDoubt,
  PushStatus,
  ReimbursementBatchReport,
} from '../reimbursement/batches.ts'
import type {
  DirectPaymentSyncPayload,
  DirectPaymentSyncResult,
} from '../reimbursement/direct-payments.ts'
import type { DataEnvelope, Envelope } from '../reimbursement/envelope.ts'
import type { AccountingCheckData, DirectPayPushPackage } from '../reimbursement/portal-records.ts'
import type {
  ImportMapping,
  ImportRecord,
  TableImportCounts,
  TableImportRequest,
} from '../reimbursement/table-import.ts'
import type {
  ConfirmedPart,
  DictionaryExport,
  DictionaryTable,
  PayeeAccount,
  StoredRow,
  TableQuery,
  TableRow,
} from '../reimbursement/tables.ts'
import { request } from './request.ts'

/**
 * `request` strips one leading `reimbursement:` to get the action, so
 * `reimbursement:reimbursement:confirmBatch` is known to the policy as
 * `reimbursement:confirmBatch`, and `reimbursement:import:preview` as `import:preview`. The
 * doubled word in the channels is therefore needed: without it the action would lose its group.
 * `confirmBatch` takes the invoice ids, date and overrides again besides the optional prepared
 * package, so the caller must keep what it gave to `prepareBatchPackage`. `currentView` uses `||`,
 * which turns `null` as well as `undefined` into `{}`. Entries that ask for `reimbursement.view`
 * are not audited; those that ask for `edit`, `manage` or `export` are.
 */
export const reimbursementGroups = {
  import: {
    chooseFile: request<() => Envelope<{ canceled: boolean; filePath?: string }>>(
      'reimbursement:import:choose-file',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    readHeaders: request<(filePath: string) => Envelope<{ headers: string[] }>>(
      'reimbursement:import:readHeaders',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    preview: request<
      (filePath: string, mapping: ImportMapping) => Envelope<{ rows: ImportRecord[] }>
    >('reimbursement:import:preview', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    execute: request<(request: TableImportRequest) => Envelope<TableImportCounts>>(
      'reimbursement:import:execute',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
  },
  export: {
    dictionary: request<
      (options: {
        /**
         * The table name travels inside an options object, and with no `toArguments` here the
         * handler receives that same object, not a bare string. `DictionaryTable` limits the name
         * for the type checker only; it is gone at run time, so it does not check what really
         * arrives. The `crud` requests are looser still, as their `repoName` is any string. The
         * answer carries both the exported data and a `filePath`, which has the type that
         * `openFile` takes, so a page can show the data and open the file without asking for the
         * path again.
         */
        tableName: DictionaryTable
      }) => Envelope<{ filePath: string; data: DictionaryExport }>
    >('reimbursement:export:dictionary', {
      module: 'reimbursement',
      permission: 'reimbursement.export',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    openFile: request<(filePath: string) => Envelope>('reimbursement:export:openFile', {
      module: 'reimbursement',
      permission: 'reimbursement.export',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
  },
  crud: {
    findAll: request<(repoName: string) => DataEnvelope<StoredRow[]>>(
      'reimbursement:crud:findAll',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'sensitive',
      },
    ),
    insert: request<(repoName: string, row: TableRow) => DataEnvelope<number>>(
      'reimbursement:crud:insert',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    /**
     * `opened` is what a form found in the fields of `patch`. Where the row holds something else by
     * now, nothing is written, and `newer` has it.
     */
    update: request<
      (
        repoName: string,
        id: number,
        patch: TableRow,
        opened?: TableRow,
      ) => Envelope<{ newer?: TableRow }>
    >('reimbursement:crud:update', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    delete: request<(repoName: string, id: number) => Envelope>('reimbursement:crud:delete', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    search: request<(repoName: string, query?: TableQuery) => DataEnvelope<StoredRow[]>>(
      'reimbursement:crud:search',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'sensitive',
      },
    ),
  },
  print: {
    listPrinters: request<() => DataEnvelope<Required<Printer>[]>>(
      'reimbursement:print:listPrinters',
      {
        isOutsideOperations: true,
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    currentView: request<(options?: PrintOptions) => Envelope>(
      'reimbursement:print:currentView',
      { module: 'reimbursement', permission: 'reimbursement.view', sensitiveLevel: 'internal' },
      (options) => [options || {}],
    ),
  },
  settings: {
    get: request<(key: string) => DataEnvelope<string>>('reimbursement:settings:get', {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    }),
    set: request<(key: string, value: string) => Envelope>('reimbursement:settings:set', {
      module: 'core',
      // The handler asks for more, by the key.
      permission: 'core.read',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    getBatch: request<(keys: string[]) => DataEnvelope<Record<string, string>>>(
      'reimbursement:settings:getBatch',
      {
        module: 'core',
        permission: 'core.read',
        sensitiveLevel: 'internal',
      },
    ),
    getAutoVoucherGenerateRuleLibrary: request<() => DataEnvelope<AutoVoucherGenerateRuleLibrary>>(
      'reimbursement:settings:getAutoVoucherGenerateRuleLibrary',
      { module: 'core', permission: 'core.write', audit: true, sensitiveLevel: 'sensitive' },
    ),
  },
  reimbursement: {
    prepareBatchPackage: request<
      (
        invoiceIds: number[],
        date: string,
        overrides?: BatchOverrides,
      ) => DataEnvelope<PreparedBatch>
    >('reimbursement:reimbursement:prepareBatchPackage', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    confirmBatch: request<
      (
        invoiceIds: number[],
        date: string,
        batchNo: string,
        overrides?: BatchOverrides,
        prepared?: PreparedPackage,
      ) => DataEnvelope<{ batchNo: string; count: number }>
    >('reimbursement:reimbursement:confirmBatch', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    listBatches: request<(yearMonth?: string) => DataEnvelope<BatchSummary[]>>(
      'reimbursement:reimbursement:listBatches',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    listArchived: request<(filter?: ArchivedInvoiceFilter) => DataEnvelope<StoredRow[]>>(
      'reimbursement:reimbursement:listArchived',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    getBatchReport: request<(batchNo: string) => DataEnvelope<ReimbursementBatchReport>>(
      'reimbursement:reimbursement:getBatchReport',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    getAccountingCheckData: request<() => DataEnvelope<AccountingCheckData>>(
      'reimbursement:reimbursement:getAccountingCheckData',
      { module: 'reimbursement', permission: 'reimbursement.view', sensitiveLevel: 'internal' },
    ),
    openBatchReport: request<
      (batchNo: string, kind?: string) => DataEnvelope<BatchWorkbook & { openedPath: string }>
    >('reimbursement:reimbursement:openBatchReport', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    listNamesakes: request<() => DataEnvelope<string[]>>(
      'reimbursement:reimbursement:listNamesakes',
      { module: 'reimbursement', permission: 'reimbursement.view', sensitiveLevel: 'internal' },
    ),
    rememberAccount: request<
      (payee: PayeeAccount, confirmed?: ConfirmedPart) => DataEnvelope<void>
    >('reimbursement:reimbursement:rememberAccount', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    listPushDoubts: request<(batchNo: string) => DataEnvelope<PushDoubt[]>>(
      'reimbursement:reimbursement:listPushDoubts',
      { module: 'reimbursement', permission: 'reimbursement.submit', sensitiveLevel: 'internal' },
    ),
    prepareBatchImportPush: request<(batchNo: string) => DataEnvelope<DirectPayPushPackage>>(
      'reimbursement:reimbursement:prepareBatchImportPush',
      {
        module: 'reimbursement',
        permission: 'reimbursement.submit',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    markBatchImportPushResult: request<
      (report: BatchPushResultReport) => DataEnvelope<{ batchNo: string; pushStatus: PushStatus }>
    >('reimbursement:reimbursement:markBatchImportPushResult', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    revertBatch: request<
      (batchNo: string, confirmation: string) => DataEnvelope<BatchRevertResult>
    >('reimbursement:reimbursement:revertBatch', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
  },
  integration: {
    saveDirectPaymentSync: request<
      (payload?: DirectPaymentSyncPayload) => DataEnvelope<DirectPaymentSyncResult>
    >('reimbursement:integration:save-direct-payment-sync', {
      module: 'automation',
      permission: 'automation.execute',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
  },
}
