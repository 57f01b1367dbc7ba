import type { Connection } from './connection.ts'

/** All of `work` or nothing; inside an open transaction it becomes a part that can fail alone. */
export function runInTransaction<T>(connection: Connection, work: (db: Connection) => T): T {
  if (!connection.isInTransaction) return runWholeTransaction(connection, work)
  return runBetween(connection, work, {
    begin: 'SAVEPOINT part',
    commit: 'RELEASE part',
    rollback: 'ROLLBACK TO part; RELEASE part',
  })
}

/** Fails when a transaction is open already, rather than sharing its fate. */
export function runWholeTransaction<T>(connection: Connection, work: (db: Connection) => T): T {
  return runBetween(connection, work, {
    begin: 'BEGIN IMMEDIATE',
    commit: 'COMMIT',
    rollback: 'ROLLBACK',
  })
}

function runBetween<T>(
  connection: Connection,
  work: (db: Connection) => T,
  { begin, commit, rollback }: { begin: string; commit: string; rollback: string },
): T {
  connection.exec(begin)
  try {
    const result = work(connection)
    if (result instanceof Promise) throw new Error('事务内的操作不能等待其他任务')
    connection.exec(commit)
    return result
  } catch (error) {
    // A full disk has rolled back already.
    if (connection.isInTransaction) connection.exec(rollback)
    throw error
  }
}
