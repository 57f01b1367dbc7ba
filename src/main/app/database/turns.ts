import { AsyncLocalStorage } from 'node:async_hooks'
import { setTimeout as wait } from 'node:timers/promises'

const LONGEST_TRANSACTION_MS = 300_000
const LONGEST_WAIT_MS = 30_000

/** What taking turns needs of a connection, which itself asks here whose turn it is. */
interface Connection {
  readonly isInTransaction: boolean
  exec(sql: string): void
  close(reason?: string): void
}

/** A transaction whose flow waits for other things between its statements. */
interface WaitingTransaction {
  connection: Connection
  end: () => void
}

const currentFlow = new AsyncLocalStorage<WaitingTransaction>()
let open: WaitingTransaction | undefined
let lastTurnEnded: Promise<void> = Promise.resolve()

/** Waits until everybody who asked earlier is done; the answer ends the turn. */
export async function acquireTransactionLock(): Promise<() => void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  const earlierTurnsEnded = lastTurnEnded
  lastTurnEnded = promise
  await earlierTurnsEnded
  return resolve
}

/** Whether the calling flow itself has a waiting transaction open on the connection. */
export function isInOwnTransaction(connection: Connection): boolean {
  return open?.connection === connection && currentFlow.getStore() === open
}

/** A write that slipped into another flow's transaction would vanish with its rollback. */
export function refuseForeignWrite(connection: Connection) {
  if (isHeldByAnotherFlow(connection))
    throw new Error('另一项操作正在写入数据，本次修改没有保存，请稍后重试')
}

/**
 * Runs a statement where it belongs: in the caller's own transaction, as the start of a new one, or
 * by itself while no other flow has one open. Not async, so that the caller, and not only this
 * function, becomes the owner of the transaction: BEGIN and COMMIT belong into one function.
 */
export function runInTurn<T>(connection: Connection, sql: string, execute: () => T): Promise<T> {
  if (isInOwnTransaction(connection)) return continueTransaction(execute)
  if (!/^\s*(BEGIN|SAVEPOINT)\b/i.test(sql)) return runAlone(connection, execute)
  const transaction = { connection, end: () => {} }
  currentFlow.enterWith(transaction)
  return beginTransaction(transaction, execute)
}

/** For a transaction that someone left open on the connection without taking a turn. */
export async function waitUntilFree(connection: Connection) {
  let pauseMs = 80
  for (let waitedMs = 0; connection.isInTransaction && waitedMs < LONGEST_WAIT_MS; ) {
    await wait(pauseMs)
    waitedMs += pauseMs
    pauseMs = Math.min(pauseMs * 2, 800)
  }
}

function isHeldByAnotherFlow(connection: Connection): boolean {
  return open?.connection === connection && currentFlow.getStore() !== open
}

async function runAlone<T>(connection: Connection, execute: () => T): Promise<T> {
  if (!isHeldByAnotherFlow(connection)) return execute()
  const endTurn = await acquireTransactionLock()
  try {
    return execute()
  } finally {
    endTurn()
  }
}

async function beginTransaction<T>(transaction: WaitingTransaction, execute: () => T): Promise<T> {
  const endTurn = await acquireTransactionLock()
  const watchdog = setTimeout(() => timeOut(transaction), LONGEST_TRANSACTION_MS).unref()
  transaction.end = () => {
    clearTimeout(watchdog)
    if (open === transaction) open = undefined
    endTurn()
  }
  try {
    await waitUntilFree(transaction.connection)
    const result = execute()
    open = transaction
    return result
  } catch (error) {
    transaction.end()
    throw error
  }
}

/** Once it has really ended, by COMMIT or because a full disk ended it, others may go on. */
async function continueTransaction<T>(execute: () => T): Promise<T> {
  try {
    return execute()
  } finally {
    if (open && !open.connection.isInTransaction) open.end()
  }
}

function timeOut({ connection, end }: WaitingTransaction) {
  end()
  try {
    if (connection.isInTransaction) connection.exec('ROLLBACK')
  } catch (error) {
    console.error('[db] 超时事务回滚失败', error)
  }
  try {
    connection.close('数据库事务已超时，请重试操作')
  } catch (error) {
    console.error('[db] 超时连接关闭失败', error)
  }
}
