/** What an automatic sync with the other PC did, when there is something to tell. */
export interface AutoSyncResultEvent {
  /** No conflicts and no failed packages. */
  ok: boolean
  receivedChanges: number
  sentChanges: number
  conflicts: number
  failedPackages: number
  warnings: string[]
  message: string
}
