export interface PortalFrameExecRequest {
  webContentsId: number
  code: string
}

export interface PortalFrameExecResult {
  /** At least one frame ran the script. */
  ok: boolean
  count: number
  /** The frames that were allowed. */
  totalCount: number
  failedCount: number
  mainFrameOk: boolean
  /** The frames of other sites; absent when there are none. */
  skippedCount?: number
  reason?: string
}

export interface PortalFrameDrainResult {
  ok: boolean
  /** Where the script failed, the value is `{ __error }`. */
  results?: { frameUrl: string; value: unknown }[]
  reason?: string
}
