/*
 * Declares the requests for taking in invoice files: watching a folder, parsing, archiving and
 * renaming files, attaching them to records, and keeping a list of pending files. They sit one
 * level deeper than the salary requests, because index.ts spreads this object into
 * `groupedRequests`, where `invoice` becomes a group of `api`. File operations mostly identify a
 * file by its path, so a caller hands the path it got from one request to the next. Answers are
 * declared as envelopes or as named answer types, and a caller has to look into them for the
 * outcome.
 */
import type {
  ArchiveFileAnswer,
  ArchiveNameParts,
  AttachedFile,
  AttachFileRequest,
  EnqueueAnswer,
  InvoiceKeys,
  PendingFileItem,
  PendingInvoiceFile,
  RegisteredFile,
  SoftDuplicateQuery,
  WatchedInvoiceFile,
} from '../invoices/intake.ts'
import type { InvoiceParseResult } from '../invoices/parse.ts'
import type { DataEnvelope, Envelope } from '../reimbursement/envelope.ts'
import type { StoredRow } from '../reimbursement/tables.ts'
import { request } from './request.ts'

/**
 * Some answers need a closer look. `startWatch` has a reply of its own for a watch that is already
 * running, so calling it twice is an expected case. `parseFile` may answer with a `RegisteredFile`
 * in place of a parse result, and the caller must tell the two apart. `quarantineFromWatch` can
 * carry null as its data, and `deleteFile` and `enqueueProcess` may carry no data at all.
 * `renameArchive` reports separately whether a rename took place. `findSoftDuplicates` needs just
 * `reimbursement.view`; its neighbours need `reimbursement.edit`. Archiving, parsing, deleting,
 * renaming and enqueueing are marked for audit.
 */
export const invoicesGroups = {
  invoice: {
    getWatchDir: request<() => DataEnvelope<string>>('reimbursement:invoice:getWatchDir', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    scanWatchDir: request<() => DataEnvelope<WatchedInvoiceFile[]>>(
      'reimbursement:invoice:scanWatchDir',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    startWatch: request<() => DataEnvelope<'watching' | 'already watching'>>(
      'reimbursement:invoice:startWatch',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    archiveFile: request<(filePath: string, keys?: InvoiceKeys) => ArchiveFileAnswer>(
      'reimbursement:invoice:archiveFile',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    findSoftDuplicates: request<(query: SoftDuplicateQuery) => DataEnvelope<StoredRow[]>>(
      'reimbursement:invoice:findSoftDuplicates',
      {
        module: 'reimbursement',
        permission: 'reimbursement.view',
        sensitiveLevel: 'internal',
      },
    ),
    quarantineFromWatch: request<(filePath: string) => DataEnvelope<string | null>>(
      'reimbursement:invoice:quarantineFromWatch',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    removeFromWatch: request<(filePath: string) => Envelope>(
      'reimbursement:invoice:removeFromWatch',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    openFile: request<(filePath: string) => Envelope>('reimbursement:invoice:openFile', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      sensitiveLevel: 'sensitive',
    }),
    parseFile: request<(filePath: string) => DataEnvelope<InvoiceParseResult | RegisteredFile>>(
      'reimbursement:invoice:parseFile',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    deleteFile: request<(filePath: string) => Envelope<{ data?: string }>>(
      'reimbursement:invoice:deleteFile',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    renameArchive: request<
      (
        file: ArchiveNameParts & { filePath: string },
      ) => Envelope<{ data: string; renamed: boolean }>
    >('reimbursement:invoice:renameArchive', {
      module: 'reimbursement',
      permission: 'reimbursement.edit',
      audit: true,
      sensitiveLevel: 'sensitive',
    }),
    attachFileToRecord: request<(invoice: AttachFileRequest) => DataEnvelope<AttachedFile>>(
      'reimbursement:invoice:attachFileToRecord',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    enqueueProcess: request<(filePath: string) => Envelope & { data?: EnqueueAnswer }>(
      'reimbursement:invoice:enqueueProcess',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        audit: true,
        sensitiveLevel: 'sensitive',
      },
    ),
    getPendingFiles: request<() => DataEnvelope<PendingFileItem[]>>(
      'reimbursement:invoice:getPendingFiles',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    removePendingFile: request<(filePath: string) => Envelope>(
      'reimbursement:invoice:removePendingFile',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
    savePendingFileState: request<(file: PendingInvoiceFile) => Envelope>(
      'reimbursement:invoice:savePendingFileState',
      {
        module: 'reimbursement',
        permission: 'reimbursement.edit',
        sensitiveLevel: 'sensitive',
      },
    ),
  },
}
