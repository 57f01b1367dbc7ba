import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import {
  type Connection,
  closeDatabase,
  getDatabase,
  type Row,
  useSchemaSteps,
} from '../../src/main/app/database/index.ts'
import { useShell } from '../../src/main/app/environment.ts'
import { ensureBusinessFolders } from '../../src/main/app/instance/index.ts'
import { SCHEMA_STEPS } from '../../src/main/start/schema-steps.ts'
import {
  createScriptedShell,
  type ScriptedShell,
  type ScriptedShellOptions,
} from './scripted-shell.ts'

export interface TestBusiness {
  /** The folder that stands for drive D. */
  root: string
  shell: ScriptedShell
  db: Connection
  /** The rows that a query selects, each as the list of its values. */
  table(sql: string): unknown[][]
  /** The rows of a table in their order, as records of the named columns. */
  rowsOf(tableName: string, columns: string): Row[]
  close(): Promise<void>
  [Symbol.asyncDispose](): Promise<void>
}

/**
 * A fresh installation inside the test's own process, one at a time:
 * `await using business = await openBusiness()`, or `close()` it in an `after` hook.
 */
export async function openBusiness(
  options: Omit<ScriptedShellOptions, 'root'> = {},
): Promise<TestBusiness> {
  const root = await mkdtemp(path.join(tmpdir(), 'business-'))
  const shell = createScriptedShell({ root, ...options })
  useShell(shell)
  useSchemaSteps(SCHEMA_STEPS)
  ensureBusinessFolders()
  const db = await getDatabase()
  const close = async () => {
    await shell.printing.close()
    await closeDatabase()
    await rm(root, { recursive: true, force: true, maxRetries: 5 })
  }
  const table = (sql: string) => db.all(sql).map((row) => Object.values(row))
  const rowsOf = (tableName: string, columns: string) =>
    // Spread, because the driver's own records equal no others.
    db.all(`SELECT ${columns} FROM "${tableName}" ORDER BY id`).map((row) => ({ ...row }))
  return { root, shell, db, table, rowsOf, close, [Symbol.asyncDispose]: close }
}
