import { type LaterRequest, request } from './request.ts'

export const invoicesGroups = {
  invoice: {
    getWatchDir: request<LaterRequest>('reimbursement:invoice:getWatchDir', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    scanWatchDir: request<LaterRequest>('reimbursement:invoice:scanWatchDir', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    startWatch: request<LaterRequest>('reimbursement:invoice:startWatch', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    archiveFile: request<LaterRequest>('reimbursement:invoice:archiveFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    findSoftDuplicates: request<LaterRequest>('reimbursement:invoice:findSoftDuplicates', {
      module: 'reimbursement',
      permission: 'reimbursement.view',
      sensitiveLevel: 'internal',
    }),
    quarantineFromWatch: request<LaterRequest>('reimbursement:invoice:quarantineFromWatch', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    removeFromWatch: request<LaterRequest>('reimbursement:invoice:removeFromWatch', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    openFile: request<LaterRequest>('reimbursement:invoice:openFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    parseFile: request<LaterRequest>('reimbursement:invoice:parseFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    deleteFile: request<LaterRequest>('reimbursement:invoice:deleteFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    renameArchive: request<LaterRequest>('reimbursement:invoice:renameArchive', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    attachFileToRecord: request<LaterRequest>('reimbursement:invoice:attachFileToRecord', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    enqueueProcess: request<LaterRequest>('reimbursement:invoice:enqueueProcess', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    getPendingFiles: request<LaterRequest>('reimbursement:invoice:getPendingFiles', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    removePendingFile: request<LaterRequest>('reimbursement:invoice:removePendingFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    savePendingFileState: request<LaterRequest>('reimbursement:invoice:savePendingFileState', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
  },
}
