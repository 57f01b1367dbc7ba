/*
 * Builds two tables: a flat one for travel applications and their reimbursement, and a grouped one
 * for mobile captures and accounts. The flat requests answer with bare values, while the grouped
 * ones wrap theirs in a `DataEnvelope`, so callers of the two cannot treat results alike. Travel
 * goes from listing and editing to preparing a batch and then confirming it. Captures are pulled
 * or recovered, listed as pending, and then imported or ignored.
 */
import type { PreparedPackage } from '../reimbursement/batches.ts'
import type { DataEnvelope } from '../reimbursement/envelope.ts'
import type {
  TravelAccountChoices,
  TravelBatchPrepareResult,
  TravelSubjectChoices,
} from '../travel-mobile/batch.ts'
import type {
  CaptureImportChoice,
  CaptureImportResult,
  CapturePullSummary,
  CaptureRecoverySummary,
  CaptureUploadAnswer,
  MobileAccount,
  MobileAccountForm,
  MobilePasswordReset,
  PendingCapture,
  PendingCaptures,
} from '../travel-mobile/captures.ts'
import type { TravelEdit } from '../travel-mobile/edit.ts'
import type {
  TravelListFilter,
  TravelListResult,
  TravelRegistration,
  VoidedTravelRegistration,
} from '../travel-mobile/registration.ts'
import { request } from './request.ts'

/**
 * Actions are spelled out with a dot here, as the default would keep the colon and give
 * `travel-reimb:list` for `travel-reimb.list`. Preparing needs only `reimbursement.view` and is
 * not audited; confirming needs `reimbursement.submit` and is. Both take the ids and the date, but
 * `choices` is the third argument when preparing and the fifth when confirming, after `batchNo`
 * and `prepared`. `listTravelApplications()` reaches its handler as `[{}]`, so the handler need
 * not deal with an omitted filter.
 */
export const travelMobileRequests = {
  getTravelIntegrationStatus: request<() => { centerUrl: string }>('travel-reimb:status', {
    module: 'reimbursement',
    action: 'travel-reimb.status',
    permission: 'reimbursement.view',
    sensitiveLevel: 'internal',
  }),
  testTravelIntegration: request<() => { ok: true; count: number }>('travel-reimb:test', {
    isOutsideOperations: true,
    module: 'reimbursement',
    action: 'travel-reimb.test',
    permission: 'reimbursement.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listTravelApplications: request<(filter?: TravelListFilter) => TravelListResult>(
    'travel-reimb:list',
    {
      isOutsideOperations: true,
      module: 'reimbursement',
      action: 'travel-reimb.list',
      permission: 'reimbursement.view',
      sensitiveLevel: 'sensitive',
    },
    (filter = {}) => [filter],
  ),
  deleteTravelApplication: request<(id: number) => VoidedTravelRegistration>(
    'travel-reimb:delete',
    {
      module: 'reimbursement',
      action: 'travel-reimb.delete',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'restricted',
    },
  ),
  saveTravelEdit: request<(id: number, edit: TravelEdit) => TravelRegistration>(
    'travel-reimb:save-edit',
    {
      module: 'reimbursement',
      action: 'travel-reimb.save-edit',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    },
  ),
  discardTravelEdit: request<(id: number) => void>('travel-reimb:discard-edit', {
    module: 'reimbursement',
    action: 'travel-reimb.discard-edit',
    permission: 'reimbursement.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  prepareTravelReimbursement: request<
    (
      ids: number[],
      date: string,
      choices?: TravelSubjectChoices,
      accounts?: TravelAccountChoices,
    ) => TravelBatchPrepareResult
  >('travel-reimb:prepare-reimbursement', {
    module: 'reimbursement',
    action: 'travel-reimb.prepare-reimbursement',
    permission: 'reimbursement.view',
    sensitiveLevel: 'sensitive',
  }),
  confirmTravelReimbursement: request<
    (
      ids: number[],
      date: string,
      batchNo: string,
      prepared?: Partial<PreparedPackage>,
      choices?: TravelSubjectChoices,
      accounts?: TravelAccountChoices,
    ) => { batchNo: string; count: number }
  >('travel-reimb:confirm-reimbursement', {
    module: 'reimbursement',
    action: 'travel-reimb.confirm-reimbursement',
    permission: 'reimbursement.submit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}

/**
 * The common answer of the four account requests. Saving, resetting a password and disabling each
 * return a list of accounts just as `listAccounts` does, so a page can replace what it shows
 * without a second request.
 */
type AccountList = DataEnvelope<MobileAccount[]>

/**
 * No action is given, so `request` derives it by dropping the leading `reimbursement:`;
 * `reimbursement:mobileSync:pull` gives `mobileSync:pull`. Importing or ignoring a capture also
 * brings back `PendingCaptures`, which spares the page a separate `listPending`. Changes to
 * accounts ask for `reimbursement.manage`, whereas work on captures asks for `reimbursement.edit`.
 * `pull`, `recover`, `listAccounts` and `importCapture` are marked as outside operations: they do
 * not hold up a month close, and in return their handlers must touch business data through
 * `runBriefly`.
 */
export const travelMobileGroups = {
  mobileSync: {
    listPending: request<() => DataEnvelope<PendingCapture[]>>(
      'reimbursement:mobileSync:listPending',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    pull: request<() => DataEnvelope<CapturePullSummary>>('reimbursement:mobileSync:pull', {
      isOutsideOperations: true,
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    recover: request<() => DataEnvelope<CaptureRecoverySummary>>(
      'reimbursement:mobileSync:recover',
      {
        isOutsideOperations: true,
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'internal',
      },
    ),
    listAccounts: request<() => AccountList>('reimbursement:mobileSync:listAccounts', {
      isOutsideOperations: true,
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    saveAccount: request<(account: MobileAccountForm) => AccountList>(
      'reimbursement:mobileSync:saveAccount',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    resetAccountPassword: request<(reset: MobilePasswordReset) => AccountList>(
      'reimbursement:mobileSync:resetAccountPassword',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    disableAccount: request<(accountId: string) => AccountList>(
      'reimbursement:mobileSync:disableAccount',
      {
        module: 'reimbursement',
        permission: 'reimbursement.manage',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    importCapture: request<
      (choice: CaptureImportChoice) => DataEnvelope<CaptureImportResult & PendingCaptures>
    >('reimbursement:mobileSync:importCapture', {
      isOutsideOperations: true,
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    ignoreCapture: request<(captureId: string) => DataEnvelope<PendingCaptures>>(
      'reimbursement:mobileSync:ignoreCapture',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'internal',
      },
    ),
    uploadAttachment: request<(captureId: string) => DataEnvelope<CaptureUploadAnswer>>(
      'reimbursement:mobileSync:uploadAttachment',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'internal',
      },
    ),
  },
}
