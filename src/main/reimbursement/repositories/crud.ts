/** The repositories as the pages reach them: by name, and only for what each one allows. */

import { newerFields } from '../../../shared/form-changes.ts'
import type { StoredRow, TableQuery, TableRow } from '../../../shared/reimbursement/tables.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { writeAuditRecord } from '../../app/log/index.ts'
import { scheduleAccountSubjectCloudPush } from '../subject-push.ts'
import { repos } from './registry.ts'
import type { TableRepository } from './table.ts'

type Operation = 'findAll' | 'search' | 'insert' | 'update' | 'delete'
type RepoName = keyof typeof repos

/**
 * Each list extends the one before: KEEP adds writing without deletion, ALL adds deletion.
 */
const READ: Operation[] = ['findAll', 'search']
const KEEP: Operation[] = [...READ, 'insert', 'update']
const ALL: Operation[] = [...KEEP, 'delete']

/**
 * Typed by RepoName, so a repository added to the registry does not compile until it has an entry
 * here. A refusal replaces the general error text for operations that are not listed.
 */
const CRUD_REPO_POLICY: Record<RepoName, { operations: Operation[]; refusal?: string }> = {
  invoice: { operations: ALL },
  bankAccount: { operations: ALL },
  accountSubject: { operations: ALL },
  paymentVoucher: { operations: KEEP },
  voucherDetail: { operations: ALL },
  comparison: { operations: ALL },
  integration: { operations: KEEP },
  balance: { operations: READ, refusal: '额度余额由业务服务计算，禁止通过通用 CRUD 写入' },
  integratedDirectPaymentEntry: {
    operations: READ,
    refusal: '一体化直接支付指标由同步服务维护，禁止通过通用 CRUD 写入',
  },
  integratedDirectPaymentNotice: {
    operations: READ,
    refusal: '一体化直接支付通知书由同步服务维护，禁止通过通用 CRUD 写入',
  },
  schoolRef: { operations: READ, refusal: '学校对照表属于基础字典，禁止通过通用 CRUD 写入' },
}

export function findAllRows(name: string): Promise<StoredRow[]> {
  return withAllowedRepo(name, 'findAll', async (repo) => repo.findAll(await getDatabase()))
}

/** A repository without a search answers all its rows. */
export function searchRows(name: string, query?: TableQuery): Promise<StoredRow[]> {
  return withAllowedRepo(name, 'search', async (repo) => {
    const db = await getDatabase()
    // The fallback also applies where a search exists but answers null or undefined.
    return repo.search?.(db, query ?? {}) ?? repo.findAll(db)
  })
}

export async function insertIntoRepo(name: string, row: TableRow): Promise<number> {
  const id = await withAllowedRepo(name, 'insert', (repo) =>
    transact((db) => repo.insert(db, row ?? {})),
  )
  // Reached only once the transaction has resolved, so a failed insert leaves just the failure
  // record from withAllowedRepo.
  afterRepoWrite(name, 'insert', id)
  return id
}

/** Writes nothing, and answers them, where fields no longer hold what a form opened with. */
export async function updateInRepo(name: string, id: number, patch: TableRow, opened?: TableRow) {
  const update = (repo: TableRepository) =>
    transact((db) => {
      // Read in the same transaction as the write, so the comparison and the update see the same
      // row.
      const stored = repo.findById(db, id)
      // A sync may have given the number of the deleted one to another.
      const isAnother = opened?.sync_uid && opened.sync_uid !== stored?.sync_uid
      // If the form opened a row with sync_uid A and the id now belongs to B, the edit is refused.
      // Without an opened sync_uid only the row's existence is checked.
      if (!stored || isAnother)
        throw new Error('这条记录已被删除，修改没有保存。如仍需要，请重新录入')
      const newer = newerFields(stored, opened ?? {}, patch ?? {})
      if (!newer) repo.update(db, id, patch ?? {})
      return newer
    })
  const newer = await withAllowedRepo(name, 'update', update, id)
  // When newer fields stopped the update nothing was written, so there is neither a success record
  // nor a cloud push.
  if (!newer) afterRepoWrite(name, 'update', id)
  return { newer }
}

export async function deleteFromRepo(name: string, id: number) {
  // Unlike insert and update, delete gets only the id; no connection or transaction is passed from
  // here.
  await withAllowedRepo(name, 'delete', (repo) => repo.delete(id), id)
  afterRepoWrite(name, 'delete', id)
}

/**
 * Runs the work on a permitted repository and records any failure before throwing it on.
 * Successful reads leave no record here; successful writes are recorded by afterRepoWrite.
 */
async function withAllowedRepo<Result>(
  name: string,
  operation: Operation,
  work: (repo: TableRepository) => Promise<Result>,
  id?: number,
): Promise<Result> {
  const repoName = toTrimmedText(name)
  try {
    // The await is needed: a bare return would let a rejected promise pass the catch unrecorded.
    // The permission check also sits inside the try, so refusals are audited too.
    return await work(getAllowedRepo(repoName, operation))
  } catch (error) {
    auditCrudCall(operation, { repoName, id, error: messageOf(error) })
    throw error
  }
}

function getAllowedRepo(name: string, operation: Operation): TableRepository {
  // Tests own keys only, so an inherited name such as "toString" is refused instead of finding a
  // member of Object.prototype.
  if (!Object.hasOwn(CRUD_REPO_POLICY, name)) throw new Error(`Repo not allowed: ${name}`)
  const { operations, refusal } = CRUD_REPO_POLICY[name as RepoName]
  if (!operations.includes(operation))
    throw new Error(refusal ?? `Repo operation not allowed: ${name}.${operation}`)
  return repos[name as RepoName]
}

/**
 * Trims the name again, as callers pass it raw; otherwise " accountSubject" would be written but
 * never scheduled for the push.
 */
function afterRepoWrite(name: string, operation: Operation, id: number) {
  const repoName = toTrimmedText(name)
  auditCrudCall(operation, { repoName, id })
  if (repoName === 'accountSubject') scheduleAccountSubjectCloudPush()
}

function auditCrudCall(
  operation: Operation,
  detail: { repoName: string; id?: number; error?: string },
) {
  // Success follows from the absence of an error text. Updating an invoice gives the action
  // "crud.update.invoice".
  writeAuditRecord({
    channel: `reimbursement:crud:${operation}`,
    module: 'reimbursement',
    action: `crud.${operation}.${detail.repoName}`,
    success: detail.error === undefined,
    args: [detail],
    error: detail.error,
  })
}
