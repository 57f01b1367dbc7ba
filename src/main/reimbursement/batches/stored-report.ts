import { normalizeAccount } from '../../../shared/identity.ts'
import { parseJsonRecord } from '../../../shared/json.ts'
import { assertReportHasNoErrors } from '../../../shared/reimbursement/batch-report.ts'
import type {
  BatchDetailRow,
  LedgerLine,
  ReimbursementBatchReport,
} from '../../../shared/reimbursement/batches.ts'
import { parseReimbursementEntries } from '../../../shared/reimbursement/ledger.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { readRivalVersions } from '../../app/rival-versions.ts'
import { listBatchDetailRows, listInvoicesOutvotedFrom } from '../ledger/installments.ts'
import { readReimbursementBatchState, saveReimbursementBatchRow } from './batch-row.ts'
import { loadInvoicesByIds } from './confirmation.ts'
import { buildReportOfLines } from './report.ts'

/** The report as it was confirmed. One that is gone is built and stored again, so this may write. */
export function loadBatchReportWithNotes(
  db: Connection,
  batchNo: string,
): ReimbursementBatchReport {
  const lines = batchNo ? listBatchDetailRows(db, batchNo) : []
  if (!lines.length) throw new Error('该批次已撤销或不存在')
  const report = readStoredReport(db, batchNo, lines) ?? rebuildReport(db, batchNo, lines)
  const notes = notesByInvoiceNo(db, lines)
  const detailRows = report.detailRows.map((line) => ({
    ...line,
    notes: (isInvoiceLine(line) && notes.get(toTrimmedText(line.invoiceNo))) || '',
  }))
  return { ...report, detailRows }
}

/** 20250314001 gives 2025-03-14. */
export function batchNoDate(batchNo: string): string {
  return /^(\d{4})(\d\d)(\d\d)/.exec(batchNo)?.slice(1).join('-') ?? ''
}

function readStoredReport(
  db: Connection,
  batchNo: string,
  lines: LedgerLine[],
): ReimbursementBatchReport | undefined {
  const stored = parseJsonRecord(readReimbursementBatchState(db, batchNo)?.report_json)
  if (![stored?.detailRows, stored?.voucherRows, stored?.importRows].every(Array.isArray))
    return undefined
  const report = stored as unknown as ReimbursementBatchReport
  if (paymentsOf(report.detailRows) !== paymentsOf(lines))
    throw new Error(describeMismatch(db, batchNo))
  return withPlainAccounts(report)
}

/** As a rule an invoice of the batch was reimbursed on the other PC too. */
function describeMismatch(db: Connection, batchNo: string): string {
  const rivals = (['invoice', 'reimbursement_source_item'] as const).flatMap((table) => [
    ...readRivalVersions(db, table).values(),
  ])
  const isContested = rivals.some(
    (rival) =>
      rival.batch_no === batchNo ||
      parseReimbursementEntries(rival).some((entry) => entry.batchNo === batchNo),
  )
  if (isContested) return '批次明细与历史报表不一致，请先处理同步冲突（可能列在另一台电脑上）'
  const lost = listInvoicesOutvotedFrom(db, batchNo).map(({ name, payingBatches }) =>
    payingBatches.length
      ? `发票 ${name} 现在由批次 ${payingBatches.join('、')} 报账`
      : `发票 ${name} 已不在本批次中`,
  )
  return `${lost.join('，') || '批次明细与历史报表不一致'}，批次 ${batchNo} 的报表不能再用。请点「撤销该批」，再把其余的发票重新报账`
}

/** An older report has them as they were typed. */
function withPlainAccounts(report: ReimbursementBatchReport): ReimbursementBatchReport {
  const { detailRows, importRows } = report
  return {
    ...report,
    detailRows: detailRows.map((line) => ({
      ...line,
      payeeAccount: normalizeAccount(line.payeeAccount),
    })),
    importRows: importRows.map((row) => ({
      ...row,
      '*收款账户账号': normalizeAccount(row['*收款账户账号']),
    })),
  }
}

/** Without ids, which differ between the two PCs, and in no particular order. */
function paymentsOf(lines: BatchDetailRow[]): string {
  const payments = lines.map(({ invoiceNo, amount }) =>
    JSON.stringify([textOf(invoiceNo), Math.round(amount * 100)]),
  )
  return payments.sort().join()
}

function rebuildReport(db: Connection, batchNo: string, lines: LedgerLine[]) {
  const date = lines[0].date || batchNoDate(batchNo)
  const report = buildReportOfLines(db, lines, date, batchNo)
  assertReportHasNoErrors(report)
  saveReimbursementBatchRow(db, batchNo, date, { report })
  return report
}

/** By number, for the ids of a stored report may be those of the other PC. */
function notesByInvoiceNo(db: Connection, lines: LedgerLine[]): Map<string, string> {
  const invoiceLines = lines.filter(isInvoiceLine)
  const invoices = loadInvoicesByIds(
    db,
    invoiceLines.map(({ id }) => id),
  )
  const notesById = new Map(invoices.map(({ id, notes }) => [id, toTrimmedText(notes)]))
  const byNumber = Map.groupBy(invoiceLines, ({ invoiceNo }) => toTrimmedText(invoiceNo))
  const unmistakable = [...byNumber].filter(([number, own]) => number && own.length === 1)
  return new Map(unmistakable.map(([number, [{ id }]]) => [number, notesById.get(id) ?? '']))
}

function isInvoiceLine({ sourceType }: BatchDetailRow): boolean {
  return !sourceType || sourceType === 'invoice'
}
