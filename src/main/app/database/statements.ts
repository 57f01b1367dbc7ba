import type { Connection, Row, SqlValue } from './connection.ts'
import { runInTurn } from './turns.ts'

/**
 * One statement of a transaction that stays open while its flow waits, as a test's does when it
 * holds one against the program. The program itself writes in `transact`.
 */
export function run(
  connection: Connection,
  sql: string,
  parameters: readonly SqlValue[] = [],
): Promise<Row[]> {
  return runInTurn(connection, sql, () => connection.all(sql, parameters))
}
