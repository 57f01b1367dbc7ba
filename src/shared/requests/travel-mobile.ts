import { type LaterRequest, request } from './request.ts'

export const travelMobileRequests = {
  getTravelIntegrationStatus: request<LaterRequest>('travel-reimb:status', {
    module: 'reimbursement',
    action: 'travel-reimb.status',
    permission: 'reimbursement.view',
    sensitiveLevel: 'internal',
  }),
  testTravelIntegration: request<LaterRequest>('travel-reimb:test', {
    module: 'reimbursement',
    action: 'travel-reimb.test',
    permission: 'reimbursement.view',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  listTravelApplications: request<LaterRequest>(
    'travel-reimb:list',
    {
      module: 'reimbursement',
      action: 'travel-reimb.list',
      permission: 'reimbursement.view',
      sensitiveLevel: 'sensitive',
    },
    (filter = {}) => [filter],
  ),
  deleteTravelApplication: request<LaterRequest>('travel-reimb:delete', {
    module: 'reimbursement',
    action: 'travel-reimb.delete',
    permission: 'reimbursement.edit',
    audit: true,
    sensitiveLevel: 'restricted',
  }),
  saveTravelEdit: request<LaterRequest>('travel-reimb:save-edit', {
    module: 'reimbursement',
    action: 'travel-reimb.save-edit',
    permission: 'reimbursement.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  discardTravelEdit: request<LaterRequest>('travel-reimb:discard-edit', {
    module: 'reimbursement',
    action: 'travel-reimb.discard-edit',
    permission: 'reimbursement.edit',
    audit: true,
    sensitiveLevel: 'sensitive',
  }),
  prepareTravelReimbursement: request<LaterRequest>('travel-reimb:prepare-reimbursement', {
    module: 'reimbursement',
    action: 'travel-reimb.prepare-reimbursement',
    permission: 'reimbursement.view',
    sensitiveLevel: 'sensitive',
  }),
  confirmTravelReimbursement: request<LaterRequest>('travel-reimb:confirm-reimbursement', {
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
