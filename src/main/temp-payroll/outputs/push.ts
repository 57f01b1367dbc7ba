/** How the push of a voucher stands. The attempt's id keeps a late report from overwriting a newer one. */

import { randomUUID } from 'node:crypto'
import { existsSync, readFileSync } from 'node:fs'
import { isPositiveInteger } from '../../../shared/numbers.ts'
import type {
  SchoolHireVoucherPushTicket,
  SchoolHireVoucherPushUpdate,
} from '../../../shared/temp-payroll/outputs.ts'
import { now } from '../../app/clock.ts'
import { type Connection, transact, updateRow } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import { runExclusiveOperation } from '../../app/requests/index.ts'
import { notePush } from '../../app/restore-marker/index.ts'
import { readTemporaryPayrollUnitContext } from '../ledger/index.ts'
import { findTemporaryPayrollOutput, type StoredOutput } from './list.ts'

/**
 * Opens an attempt with 'queued' and closes it with 'success' or 'failed'. The check and the write
 * share one exclusive operation and one transaction, so two calls can't both start from the same
 * state.
 */
export async function setTemporaryPayrollVoucherPushStatus(
  update: SchoolHireVoucherPushUpdate,
): Promise<SchoolHireVoucherPushTicket> {
  if (
    !isPositiveInteger(update?.outputId) ||
    !['queued', 'success', 'failed'].includes(update.status)
  )
    throw new Error('校聘凭证状态参数无效')
  return runExclusiveOperation('登记校聘凭证推送', () =>
    transact((db) => {
      const { enabled, unitName, unitCode } = readTemporaryPayrollUnitContext(db)
      if (!enabled) throw new Error('本单位未启用校聘人员')
      const output = findTemporaryPayrollOutput(db, update.outputId)
      if (!output) throw new Error('校聘凭证不存在或不属于当前单位')
      if (output.voucher.accounting !== true) throw new Error('该输出不是可推送的记账凭证')
      // Only queue adds the file's content to the ticket; settle returns just the attempt id, as
      // the push is over by then.
      const attempt =
        update.status === 'queued' ? queue(db, output, update) : settle(db, output, update)
      return { ...attempt, filePath: output.filePath, unitName, unitImportCode: unitCode }
    }),
  )
}

/**
 * For the start. The id of an attempt lived only in the page, so nobody will report on it any more.
 * A voucher whose file is not recorded here is the other PC's to settle.
 */
export function failInterruptedVoucherPushes() {
  return transact((db) =>
    db.run(
      `
      UPDATE temporary_payroll_outputs AS output
      SET voucher_json = json_set(voucher_json, '$.pushStatus', 'failed', '$.updatedAt', ?)
      WHERE CASE WHEN json_valid(voucher_json) THEN voucher_json ->> 'pushStatus' END = 'queued'
        AND EXISTS (SELECT 1 FROM temporary_payroll_local_files WHERE role = 'output:' || output.id)`,
      [now().toISOString()],
    ),
  )
}

/**
 * Starts an attempt, or repeats the start of the running one if the caller names its id. A status
 * of 'failed' or 'pending' can be queued without further consent.
 */
function queue(db: Connection, output: StoredOutput, update: SchoolHireVoucherPushUpdate) {
  const { voucher, filePath } = output
  // The stored attemptId outlives its attempt, so it counts as running only while the status is
  // still 'queued'.
  const running = voucher.pushStatus === 'queued' ? voucher.attemptId : undefined
  if (output.isOutdated) throw new Error('校聘凭证已过期，请重新生成')
  if (running && running !== update.attemptId)
    throw new Error('该校聘凭证正在推送，请先核实已有任务')
  if (voucher.pushStatus === 'success' && update.confirmRepeat !== true)
    throw new Error('该校聘凭证已推送，须明确确认后才能重复推送')
  if (!existsSync(filePath)) throw new Error('本机没有校聘凭证文件，请重新生成')
  // Hash and base64 come from the same buffer, so the content handed over is exactly the content
  // that was checked.
  const bytes = readFileSync(filePath)
  if (sha256Hex(bytes) !== voucher.fileHash) throw new Error('校聘凭证文件内容已变化，请重新生成')
  // Reached only after all the checks above have passed, and before the status is stored.
  notePush()
  // Repeating a start keeps the id, so a report made under it still matches; otherwise a fresh one
  // replaces the old and makes late reports fail in settle.
  const attemptId = running ?? randomUUID()
  store(db, output, 'queued', attemptId)
  return { attemptId, fileBase64: bytes.toString('base64'), fileSize: bytes.length }
}

/**
 * Closes the attempt that is stored. A report under any other id, or none, is refused.
 */
function settle(
  db: Connection,
  output: StoredOutput,
  { status, attemptId }: SchoolHireVoucherPushUpdate,
) {
  const { voucher } = output
  if (!attemptId || attemptId !== voucher.attemptId)
    throw new Error('校聘凭证推送尝试已变化，不能覆盖状态')
  // A late 'failed' does not undo a recorded success: it is answered normally but nothing is
  // written.
  if (status === 'failed' && voucher.pushStatus === 'success') return { attemptId }
  // A closed attempt can't be closed again. This also refuses a 'success' that arrives after
  // failInterruptedVoucherPushes has marked the attempt as failed.
  if (voucher.pushStatus !== 'queued') throw new Error('该校聘凭证没有待回写推送')
  store(db, output, status, attemptId)
  return { attemptId }
}

/**
 * Replaces the whole JSON column, so the old state is spread first; without that, the accounting
 * mark, numbering version and file hash would be lost.
 */
function store(
  db: Connection,
  { id, voucher }: StoredOutput,
  pushStatus: SchoolHireVoucherPushUpdate['status'],
  attemptId: string,
) {
  const state = { ...voucher, pushStatus, attemptId, updatedAt: now().toISOString() }
  updateRow(db, 'temporary_payroll_outputs', id, { voucher_json: JSON.stringify(state) })
}
