import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  columnNamesOf,
  insertRow,
  quoteIdentifier,
  type Row,
  runInTransaction,
} from '../../app/database/index.ts'
import { shell } from '../../app/environment.ts'
import { PROGRAM_FOLDER } from './file.ts'

export const LOOKUP_WORKSHEET_NAMES = [
  '岗位工资对照',
  '薪级工资对照',
  '乡镇工作年限对照',
  '学校对照表',
]

/** Fills the lookup worksheets that are empty; what a user has entered there stays as it is. */
export function seedLookupWorksheets(db: Connection) {
  const file = resolveLookupSeedsPath()
  if (!file) return
  const { tables }: { tables: Record<string, Row[]> } = JSON.parse(readFileSync(file, 'utf8'))
  for (const name of LOOKUP_WORKSHEET_NAMES) {
    const rows = tables[name] ?? []
    if (rows.length && isEmptyTable(db, name)) insertLookupSeedRows(db, name, rows)
  }
}

export function resolveLookupSeedsPath(): string | undefined {
  const { resources, working } = shell().folders
  return [
    path.join(resources, 'lookup-seeds.json'),
    path.join(working, 'installer', 'resources', 'lookup-seeds.json'),
    path.join(working, 'resources', 'lookup-seeds.json'),
    path.join(path.dirname(working), 'installer', 'resources', 'lookup-seeds.json'),
    path.join(PROGRAM_FOLDER, 'installer', 'resources', 'lookup-seeds.json'),
  ].find((candidate) => existsSync(candidate))
}

export function insertLookupSeedRows(db: Connection, worksheetName: string, rows: Row[]) {
  const time = now().toISOString()
  const present = columnNamesOf(db, worksheetName)
  const isWritable = (name: string) => name !== 'id' && present.has(name)
  runInTransaction(db, () => {
    for (const row of rows) {
      if (!Object.keys(row).some(isWritable)) continue
      const values = Object.entries({ md_created_at: time, md_updated_at: time, ...row })
      const writable = values.filter(([name]) => isWritable(name))
      insertRow(db, worksheetName, Object.fromEntries(writable))
    }
  })
}

function isEmptyTable(db: Connection, name: string): boolean {
  if (!columnNamesOf(db, name).size) return false
  return !db.get(`SELECT 1 FROM ${quoteIdentifier(name)} LIMIT 1`)
}
