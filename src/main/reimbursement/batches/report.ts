import { normalizeAccount } from '../../../shared/identity.ts'
import { buildReimbursementReport } from '../../../shared/reimbursement/batch-report.ts'
import type {
  BatchDetailRow,
  BatchOverride,
  BatchOverrides,
  ReimbursementBatchReport,
  ReportLine,
  UnitIdentity,
} from '../../../shared/reimbursement/batches.ts'
import { lineTextsOf, resolveInstallmentAmount } from '../../../shared/reimbursement/ledger.ts'
import {
  type AccountSubject,
  defaultSubjectSummary,
  type StoredRow,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import { sha256OfJson } from '../../app/digests.ts'
import { getSetting } from '../../app/settings/index.ts'

/** A line before its subject has filled its gaps. */
interface DraftLine extends BatchDetailRow {
  /** Names the line in an error when it has no payee. */
  sellerName?: string
  /** The user emptied the class, which the subject's must not undo unseen. */
  isClassEmptied?: boolean
}

/** What the portal needs of every line, in the order in which its absence is told. */
const REQUIRED_FIELDS: [field: keyof ReportLine, lack: string][] = [
  ['payeeName', '缺收款人'],
  ['reimbursementSubject', '缺记账科目'],
  ['amount', '缺支付金额'],
  ['summary', '缺摘要'],
  ['payeeBank', '缺收款人开户行'],
  ['payeeAccount', '缺收款人账号'],
  ['deptEcoClass', '缺部门经济科目代码'],
]

export function buildInvoiceBatchReport(
  db: Connection,
  invoices: StoredRow[],
  date: string,
  batchNo: string,
  overrides?: BatchOverrides,
): ReimbursementBatchReport {
  const drafts = invoices.map((invoice) => draftOf(invoice, overrides?.[invoice.id] ?? {}))
  return buildReportOfLines(db, drafts, date, batchNo)
}

/** Also for the lines of a confirmed batch, whose stored report is gone. */
export function buildReportOfLines(
  db: Connection,
  drafts: DraftLine[],
  date: string,
  batchNo: string,
): ReimbursementBatchReport {
  const subjects = readAccountSubjectsByName(db)
  const unit = readReimbursementUnitIdentity(db)
  const detailRows = drafts.map((draft, index) =>
    completeLine(draft, index + 1, subjects.get(toTrimmedText(draft.reimbursementSubject))),
  )
  const errors = detailRows.flatMap((line, index) => errorsOf(line, drafts[index].sellerName))
  const deptClassOf = (name: string) => subjects.get(name)?.dept_eco_class
  return buildReimbursementReport({ batchNo, date, unit, detailRows, errors, deptClassOf })
}

/** Covers who gets how much for what; neither the unit nor the mapping of subjects. */
export function batchImportFingerprint({
  date,
  batchNo,
  detailRows,
}: ReimbursementBatchReport): string {
  return sha256OfJson([date, batchNo, detailRows])
}

export function readReimbursementUnitIdentity(db: Connection, fallbackName = ''): UnitIdentity {
  const unitCode = getSetting(db, 'unit_code').trim()
  if (!unitCode) throw new Error('未设置单位代码，请先在「单位设置」里填写单位代码，再生成报账表')
  const unitName = getSetting(db, 'unit_name').trim() || fallbackName.trim()
  if (!unitName) throw new Error('未设置单位名称，请先在「单位设置」里填写单位名称，再生成报账表')
  return { unitCode, unitName, unitShort: getSetting(db, 'unit_short').trim() || unitName }
}

export function readAccountSubjectsByName(db: Connection): Map<string, AccountSubject> {
  const subjects = db.all<AccountSubject>('SELECT * FROM account_subject ORDER BY id DESC')
  return new Map(subjects.map((subject) => [toTrimmedText(subject.name), subject]))
}

function draftOf(invoice: StoredRow, override: BatchOverride): DraftLine {
  const stored = lineTextsOf(invoice)
  return {
    ...stored,
    id: invoice.id,
    amount: resolveInstallmentAmount(invoice, override.amount),
    reimbursementSubject: textOf(override.reimbursementSubject ?? stored.reimbursementSubject),
    summary: textOf(override.summary) || stored.summary,
    deptEcoClass: textOf(override.deptEcoClass ?? stored.deptEcoClass),
    sellerName: textOf(invoice.seller_name),
    isClassEmptied: override.deptEcoClass === '',
  }
}

/** The order of the fields is part of the fingerprint. */
function completeLine(draft: DraftLine, seq: number, subject?: AccountSubject): ReportLine {
  const { id, invoiceNo, payeeName, reimbursementSubject, amount, sourceType } = draft
  const subjectName = toTrimmedText(reimbursementSubject)
  const usualSummary =
    subject?.default_summary || (subjectName && defaultSubjectSummary(subjectName))
  const usualClass = draft.isClassEmptied ? '' : textOf(subject?.dept_eco_class)
  return {
    seq,
    id,
    invoiceNo,
    payeeName,
    reimbursementSubject,
    amount,
    summary: draft.summary || usualSummary,
    remark: draft.remark,
    payeeBank: draft.payeeBank,
    payeeAccount: normalizeAccount(draft.payeeAccount),
    deptEcoClass: draft.deptEcoClass || usualClass,
    ...(sourceType && { sourceType }),
  }
}

function errorsOf(line: ReportLine, sellerName?: string): string[] {
  const label = `第${line.seq}行(${line.payeeName || sellerName || line.invoiceNo || line.id})`
  const isLacking = (value: unknown) =>
    typeof value === 'number' ? !(value > 0) : !toTrimmedText(value)
  return REQUIRED_FIELDS.filter(([field]) => isLacking(line[field])).map(([, lack]) => label + lack)
}
