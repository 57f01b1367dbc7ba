/** The portal's two direct-payment lists: indicators that can be paid from, and payment notices. */

export interface PortalExportFile {
  fileName?: string
  /** May begin as a data URL does. */
  base64?: string
}

/** A list comes as the portal's export, or else as records with the portal's field names. */
export interface DirectPaymentSyncPayload {
  batchId?: string
  entryFile?: PortalExportFile
  noticeFile?: PortalExportFile
  entryRows?: unknown[]
  noticeRows?: unknown[]
}

export interface DirectPaymentSyncResult {
  batchId: string
  entryCount: number
  noticeCount: number
  entryStaleCount: number
  noticeStaleCount: number
  syncedAt: string
  entrySourceFilePath?: string
  noticeSourceFilePath?: string
}
