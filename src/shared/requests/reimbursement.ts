import { type LaterRequest, request } from './request.ts'

export const reimbursementGroups = {
  import: {
    chooseFile: request<LaterRequest>('reimbursement:import:choose-file', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    readHeaders: request<LaterRequest>('reimbursement:import:readHeaders', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    preview: request<LaterRequest>('reimbursement:import:preview', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    execute: request<LaterRequest>('reimbursement:import:execute', {
      module: 'reimbursement',
      permission: 'reimbursement.manage',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
  },
  export: {
    dictionary: request<LaterRequest>('reimbursement:export:dictionary', {
      module: 'reimbursement',
      permission: 'reimbursement.export',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    openFile: request<LaterRequest>('reimbursement:export:openFile', {
      module: 'reimbursement',
      permission: 'reimbursement.export',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
  },
  crud: {
    findAll: request<LaterRequest>('reimbursement:crud:findAll', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'sensitive',
    }),
    insert: request<LaterRequest>('reimbursement:crud:insert', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    update: request<LaterRequest>('reimbursement:crud:update', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    delete: request<LaterRequest>('reimbursement:crud:delete', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    search: request<LaterRequest>('reimbursement:crud:search', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'sensitive',
    }),
  },
  print: {
    listPrinters: request<LaterRequest>('reimbursement:print:listPrinters', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    currentView: request<LaterRequest>(
      'reimbursement:print:currentView',
      { module: 'reimbursement', permission: 'reimbursement.view', sensitiveLevel: 'internal' },
      (options) => [options || {}],
    ),
  },
  settings: {
    get: request<LaterRequest>('reimbursement:settings:get', {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    }),
    set: request<LaterRequest>('reimbursement:settings:set', {
      module: 'core',
      permission: 'core.write',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    getBatch: request<LaterRequest>('reimbursement:settings:getBatch', {
      module: 'core',
      permission: 'core.read',
      sensitiveLevel: 'internal',
    }),
    getAutoVoucherGenerateRuleLibrary: request<LaterRequest>(
      'reimbursement:settings:getAutoVoucherGenerateRuleLibrary',
      { module: 'core', permission: 'core.write', audit: true, sensitiveLevel: 'sensitive' },
    ),
  },
  reimbursement: {
    prepareBatchPackage: request<LaterRequest>('reimbursement:reimbursement:prepareBatchPackage', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    confirmBatch: request<LaterRequest>('reimbursement:reimbursement:confirmBatch', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
    listBatches: request<LaterRequest>('reimbursement:reimbursement:listBatches', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    listArchived: request<LaterRequest>('reimbursement:reimbursement:listArchived', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    getBatchReport: request<LaterRequest>('reimbursement:reimbursement:getBatchReport', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    getAccountingCheckData: request<LaterRequest>(
      'reimbursement:reimbursement:getAccountingCheckData',
      { module: 'reimbursement', permission: 'reimbursement.view', sensitiveLevel: 'internal' },
    ),
    openBatchReport: request<LaterRequest>('reimbursement:reimbursement:openBatchReport', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    prepareBatchImportPush: request<LaterRequest>(
      'reimbursement:reimbursement:prepareBatchImportPush',
      {
        module: 'reimbursement',
        permission: 'reimbursement.submit',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    markBatchImportPushResult: request<LaterRequest>(
      'reimbursement:reimbursement:markBatchImportPushResult',
      {
        module: 'reimbursement',
        permission: 'reimbursement.submit',
        audit: true,
        sensitiveLevel: 'restricted',
      },
    ),
    revertBatch: request<LaterRequest>('reimbursement:reimbursement:revertBatch', {
      module: 'reimbursement',
      permission: 'reimbursement.submit',
      audit: true,
      sensitiveLevel: 'restricted',
    }),
  },
  integration: {
    saveDirectPaymentSync: request<LaterRequest>(
      'reimbursement:integration:save-direct-payment-sync',
      {
        module: 'automation',
        permission: 'automation.execute',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
  },
}
