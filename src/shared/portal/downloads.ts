import type { Period } from '../periods.ts'

export type DownloadedWorkbookKind =
  | 'budget-personnel'
  | 'housing-account'
  | 'history-salary'
  | 'salary-current'
  | 'worksheet-import'
  | 'unknown'

export interface WebviewDownloadDoneEvent {
  /** The download completed, and was recognised and moved without an error. */
  ok: boolean
  state: 'completed' | 'classification-failed' | 'cancelled' | 'interrupted'
  originalName: string
  savedPath: string
  url: string
  kind?: DownloadedWorkbookKind
  period?: Period
  reason?: string
  externalSite?: boolean
  /** Outside sites only: the file was not handed to the import. */
  staged?: boolean
}
