/*
 * Copies rows from the installer's `lookup-seeds.json` into lookup worksheets that have none yet.
 * Without that file, or without rows for a worksheet, nothing is inserted. The rows of one
 * worksheet go in within one transaction, so a failure does not leave it half filled and thereby
 * barred from the next seeding.
 */
import { LOOKUP_WORKSHEET_NAMES } from '../../../shared/worksheets/lookups.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  type Row,
  runInTransaction,
} from '../../app/database/index.ts'
import { readInstallerData } from './installer-data.ts'

/** Fills the lookup worksheets that are empty; what a user has entered there stays as it is. */
export function seedLookupWorksheets(db: Connection) {
  const seeds = readInstallerData<{ tables?: Record<string, Row[]> }>('lookup-seeds.json')
  for (const name of LOOKUP_WORKSHEET_NAMES) {
    const rows = seeds?.tables?.[name] ?? []
    if (rows.length && isEmptyTable(db, name)) insertLookupSeedRows(db, name, rows)
  }
}

function insertLookupSeedRows(db: Connection, worksheetName: string, rows: Row[]) {
  const time = now().toISOString()
  const present = columnNamesOf(db, worksheetName)
  const isWritable = (name: string) => name !== 'id' && present.has(name)
  runInTransaction(db, () => {
    for (const row of rows) {
      // A row with no writable column is passed over; otherwise the two timestamps below would
      // make an empty row of it.
      if (!Object.keys(row).some(isWritable)) continue
      // The row is spread last, so timestamps given in the seed file win over the current time.
      const values = Object.entries({ md_created_at: time, md_updated_at: time, ...row })
      const writable = values.filter(([name]) => isWritable(name))
      insertRow(db, worksheetName, Object.fromEntries(writable))
    }
  })
}

function isEmptyTable(db: Connection, name: string): boolean {
  // A table without any known columns does not count as empty, which keeps the seeding away from
  // it.
  if (!columnNamesOf(db, name).size) return false
  return !db.get(`SELECT 1 FROM ${quoteIdentifier(name)} LIMIT 1`)
}
