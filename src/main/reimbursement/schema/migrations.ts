import { existsSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { type Connection, insertRow, transact } from '../../app/database/index.ts'
import { isFirstSyncBaselineIncomplete } from '../../app/requests/index.ts'
import { seedAccountSubjects } from './default-subjects.ts'
import { applyMigrationScript } from './sql-script.ts'

const MIGRATIONS_FOLDER = path.resolve(
  import.meta.dirname,
  '../../../../resources/migrations/reimbursement',
)

/** At every start, before any page can ask for these tables. */
export async function prepareReimbursementTables() {
  await runReimbursementMigrations()
  await transact((db) => {
    // Half-way through a first sync an empty table only means that its rows are still to come.
    if (!isFirstSyncBaselineIncomplete(db)) seedAccountSubjects(db)
  })
}

/**
 * Runs each `.sql` file once per installation, in the order of the names, wholly or not at all. A
 * file that has run is never read again: every later change is a new file.
 */
export async function runReimbursementMigrations(folder = MIGRATIONS_FOLDER) {
  const executed = await transact(readJournal)
  if (!existsSync(folder)) return console.warn('Migrations directory not found:', folder)
  const names = (await readdir(folder)).filter((name) => name.endsWith('.sql')).sort()
  for (const name of names.filter((name) => !executed.includes(name))) {
    console.info(`Executing migration: ${name}`)
    const script = await readFile(path.join(folder, name), 'utf8')
    await transact((db) => {
      applyMigrationScript(db, script)
      insertRow(db, 'reimbursement_migrations', { name })
    })
  }
}

function readJournal(db: Connection): string[] {
  db.exec(`
    CREATE TABLE IF NOT EXISTS reimbursement_migrations (
      id INTEGER PRIMARY KEY AUTOINCREMENT,
      name TEXT UNIQUE NOT NULL,
      executed_at DATETIME DEFAULT CURRENT_TIMESTAMP
    )`)
  return db
    .all<{ name: string }>('SELECT name FROM reimbursement_migrations')
    .map(({ name }) => name)
}
