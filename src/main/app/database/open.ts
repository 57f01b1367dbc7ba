import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { isDevIsolationMode, resolveDevDataRoot } from '../development/index.ts'
import { dataRootPath } from '../instance/index.ts'
import { Connection } from './connection.ts'
import { initialiseDatabase } from './initialisation.ts'
import { assertPreparedDatabaseFile, checkPreparedCopyDatabase } from './prepared-copy.ts'
import { runInTransaction, runWholeTransaction } from './transaction.ts'
import { acquireTransactionLock, isInOwnTransaction, waitUntilFree } from './turns.ts'

let shared: Connection | undefined
let isInitialising = false

/** The one shared connection, opened and brought up to date when none is open. */
export async function getDatabase(): Promise<Connection> {
  if (shared?.isOpen) return shared
  assertNotInitialising()
  shared = openAndInitializeDatabase()
  return shared
}

export function getDatabaseSync(): Connection {
  if (!shared?.isOpen) throw new Error('统一数据库尚未初始化，请先调用 getDatabase()')
  return shared
}

/** Waits for an open transaction to end first. */
export async function closeDatabase() {
  const endTurn = await acquireTransactionLock()
  try {
    assertNotInitialising()
    if (shared?.isOpen) shared.close()
    shared = undefined
  } finally {
    endTurn()
  }
}

export function getDatabasePath(): string {
  return shared?.path ?? dataRootPath('salary-system.sqlite')
}

/**
 * The way to write: all of `work` or nothing, with nobody else's statement in between. `work` waits
 * for nothing; read files, hash and ask before it.
 */
export async function transact<T>(work: (db: Connection) => T): Promise<T> {
  if (shared && isInOwnTransaction(shared)) return runInTransaction(shared, work)
  const endTurn = await acquireTransactionLock()
  try {
    const db = await getDatabase()
    await waitUntilFree(db)
    return runWholeTransaction(db, work)
  } finally {
    endTurn()
  }
}

function openAndInitializeDatabase(): Connection {
  const file = getDatabasePath()
  mkdirSync(path.dirname(file), { recursive: true })
  if (isDevIsolationMode()) assertPreparedDatabaseFile(file)
  const connection = new Connection(file)
  isInitialising = true
  try {
    if (isDevIsolationMode()) checkPreparedCopyDatabase(connection, resolveDevDataRoot())
    initialiseDatabase(connection)
    return connection
  } catch (error) {
    closeAfterFailure(connection)
    throw error
  } finally {
    isInitialising = false
  }
}

function closeAfterFailure(connection: Connection) {
  try {
    connection.close()
  } catch (error) {
    console.error('[db] 初始化失败后关闭连接失败', error)
  }
}

function assertNotInitialising() {
  if (isInitialising) throw new Error('数据库正在初始化，请稍后重试')
}
