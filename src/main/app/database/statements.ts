import type { Connection, SqlValue } from './connection.ts'
import { runInTurn } from './turns.ts'

/*
 * For the few flows that must wait for something inside a transaction. Everything else writes in
 * `transact` and reads from the connection itself.
 */

export function run(
  connection: Connection,
  sql: string,
  parameters: readonly SqlValue[] = [],
): Promise<void> {
  return runInTurn(connection, sql, () => void connection.run(sql, parameters))
}

export function runWithLastId(
  connection: Connection,
  sql: string,
  parameters: readonly SqlValue[] = [],
): Promise<{ lastId: number; changes: number }> {
  return runInTurn(connection, sql, () => connection.run(sql, parameters))
}

/** Runs a text of one or more statements. */
export function exec(connection: Connection, sql: string): Promise<void> {
  return runInTurn(connection, sql, () => connection.exec(sql))
}
