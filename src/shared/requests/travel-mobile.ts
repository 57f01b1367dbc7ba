import type { PreparedPackage } from '../reimbursement/batches.ts'
import type { TravelBatchPrepareResult, TravelSubjectChoices } from '../travel-mobile/batch.ts'
import type { TravelEdit } from '../travel-mobile/edit.ts'
import type {
  TravelListFilter,
  TravelListResult,
  TravelRegistration,
  VoidedTravelRegistration,
} from '../travel-mobile/registration.ts'
import { type LaterRequest, request } from './request.ts'

export const travelMobileRequests = {
  getTravelIntegrationStatus: request<() => { centerUrl: string }>('travel-reimb:status', {
    module: 'reimbursement',
    action: 'travel-reimb.status',
    permission: 'reimbursement.view',
    sensitiveLevel: 'internal',
  }),
  testTravelIntegration: request<() => { ok: true; count: number }>('travel-reimb:test', {
    module: 'reimbursement',
    action: 'travel-reimb.test',
    permission: 'reimbursement.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listTravelApplications: request<(filter?: TravelListFilter) => TravelListResult>(
    'travel-reimb:list',
    {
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
    (ids: number[], date: string, choices?: TravelSubjectChoices) => TravelBatchPrepareResult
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
    ) => { batchNo: string; count: number }
  >('travel-reimb:confirm-reimbursement', {
    module: 'reimbursement',
    action: 'travel-reimb.confirm-reimbursement',
    permission: 'reimbursement.submit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
}

export const travelMobileGroups = {
  mobileSync: {
    listPending: request<LaterRequest>('reimbursement:mobileSync:listPending', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    pull: request<LaterRequest>('reimbursement:mobileSync:pull', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    recover: request<LaterRequest>('reimbursement:mobileSync:recover', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    listAccounts: request<LaterRequest>('reimbursement:mobileSync:listAccounts', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    saveAccount: request<LaterRequest>('reimbursement:mobileSync:saveAccount', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    resetAccountPassword: request<LaterRequest>('reimbursement:mobileSync:resetAccountPassword', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    disableAccount: request<LaterRequest>('reimbursement:mobileSync:disableAccount', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    importCapture: request<LaterRequest>('reimbursement:mobileSync:importCapture', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    ignoreCapture: request<LaterRequest>('reimbursement:mobileSync:ignoreCapture', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
    uploadAttachment: request<LaterRequest>('reimbursement:mobileSync:uploadAttachment', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'internal',
    }),
  },
}
