export interface WipeAllResult {
  /** Emptied with snapshots; those that held nothing count too. */
  tables: number
  rows: number
}
