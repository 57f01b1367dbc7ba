import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite'
import { refuseForeignWrite } from './turns.ts'

export type SqlValue = string | number | bigint | boolean | null | undefined | Uint8Array
export type Row = Record<string, SqlValue>

const READING_STATEMENT = /^\s*(SELECT|WITH|VALUES|PRAGMA|EXPLAIN)\b/i

/** The one open database. Statements run at once; `transact` and its kin order them. */
export class Connection {
  readonly path: string
  readonly #database: DatabaseSync
  readonly #statements = new Map<string, StatementSync>()
  #reasonForClosing = ''

  constructor(path: string) {
    this.path = path
    this.#database = new DatabaseSync(path)
  }

  get isOpen() {
    return this.#database.isOpen
  }

  get isInTransaction() {
    return this.isOpen && this.#database.isTransaction
  }

  all<Result = Row>(sql: string, parameters: readonly SqlValue[] = []): Result[] {
    return this.#prepare(sql).all(...parameters.map(bound)) as Result[]
  }

  /** Each row as the list of its values, which for many rows is much quicker than `all`. */
  allValues<Result = SqlValue[]>(sql: string, parameters: readonly SqlValue[] = []): Result[] {
    const statement = this.#prepare(sql)
    statement.setReturnArrays(true)
    try {
      return statement.all(...parameters.map(bound)) as Result[]
    } finally {
      statement.setReturnArrays(false)
    }
  }

  get<Result = Row>(sql: string, parameters: readonly SqlValue[] = []): Result | undefined {
    return this.#prepare(sql).get(...parameters.map(bound)) as Result | undefined
  }

  run(sql: string, parameters: readonly SqlValue[] = []): { lastId: number; changes: number } {
    const { lastInsertRowid, changes } = this.#prepare(sql).run(...parameters.map(bound))
    return { lastId: Number(lastInsertRowid), changes: Number(changes) }
  }

  /** Runs a text of one or more statements. */
  exec(sql: string) {
    this.#admit(sql)
    this.#database.exec(sql)
  }

  /** Whoever still uses the connection afterwards is told the reason. */
  close(reason = '数据库连接已关闭，请重试操作') {
    this.#reasonForClosing = reason
    this.#statements.clear()
    this.#database.close()
  }

  #prepare(sql: string) {
    this.#admit(sql)
    let statement = this.#statements.get(sql)
    if (!statement) {
      statement = this.#database.prepare(sql)
      if (this.#statements.size >= 200) this.#statements.clear()
      this.#statements.set(sql, statement)
    }
    return statement
  }

  #admit(sql: string) {
    if (!this.isOpen) throw new Error(this.#reasonForClosing)
    if (!READING_STATEMENT.test(sql)) refuseForeignWrite(this)
  }
}

/** The driver binds every number as floating point, which a text column keeps as "30201.0". */
function bound(value: SqlValue): SQLInputValue {
  if (value === undefined) return null
  if (typeof value === 'boolean') return value ? 1n : 0n
  // The driver would take a record for named parameters and move the others up by one.
  if (value && typeof value === 'object' && !(value instanceof Uint8Array))
    throw new Error('数据库只接受文字和数字，本次操作没有执行')
  return typeof value === 'number' && Number.isSafeInteger(value) ? BigInt(value) : value
}
