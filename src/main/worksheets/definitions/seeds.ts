import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { now } from '../../app/clock.ts'
import { columnNamesOf } from '../../app/database/columns.ts'
import type { Connection, Row } from '../../app/database/connection.ts'
import { quoteIdentifier } from '../../app/database/identifiers.ts'
import { runInTransaction } from '../../app/database/transaction.ts'
import { shell } from '../../app/environment.ts'

export const LOOKUP_WORKSHEET_NAMES = [
  '岗位工资对照',
  '薪级工资对照',
  '乡镇工作年限对照',
  '学校对照表',
]

const PROGRAM_FOLDER = path.resolve(import.meta.dirname, '../../../..')

/** Fills the lookup worksheets that are empty; what a user has entered there stays as it is. */
export function seedLookupWorksheets(db: Connection) {
  const file = resolveLookupSeedsPath()
  if (!file) return
  const { tables } = JSON.parse(readFileSync(file, 'utf8')) as { tables: Record<string, Row[]> }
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
  const columns = columnNamesOf(db, worksheetName)
  columns.delete('id')
  runInTransaction(db, () => {
    for (const row of rows) {
      const names = Object.keys(row).filter((name) => columns.has(name))
      if (!names.length) continue
      const values: Row = { md_created_at: time, md_updated_at: time, ...row }
      const written = [...new Set(['md_created_at', 'md_updated_at', ...names])]
      db.run(
        `INSERT INTO ${quoteIdentifier(worksheetName)} (${written.map(quoteIdentifier).join(', ')})
        VALUES (${written.map(() => '?').join(', ')})`,
        written.map((name) => values[name]),
      )
    }
  })
}

function isEmptyTable(db: Connection, name: string): boolean {
  if (!columnNamesOf(db, name).size) return false
  return !db.get(`SELECT 1 FROM ${quoteIdentifier(name)} LIMIT 1`)
}
