/*
 * Turns the lines of a reimbursement batch into its report: totals, rows for the voucher, rows for
 * the portal's import table and notes for the user. Some subjects go to the portal under another
 * name, so each line is mapped once and the result serves both the import rows and the notes. The
 * voucher rows keep the recorded subject. Errors found by the caller travel along in the report
 * and stop nothing until they are asserted on.
 */
import { formatMoneyZh, sumMoney } from '../money.ts'
import { toTrimmedText } from '../text.ts'
import {
  BATCH_IMPORT_COLUMNS,
  type BatchVoucherRow,
  type PortalImportRow,
  type ReimbursementBatchReport,
  type ReportLine,
  type UnitIdentity,
} from './batches.ts'

export const FIXED_ASSET_SUBJECT = '办公设备购置'

/** Subjects that the portal must receive under another name. */
const SUBJECT_MAPPINGS = new Map([
  [
    FIXED_ASSET_SUBJECT,
    {
      subject: '办公费',
      fallbackClass: '30201',
      followUp: '请在一体化完成报销后补做固定资产入账凭证，账务检查将按年累计核验',
    },
  ],
])

const SHOWN_ERRORS = 8

/** From the name of a subject to its department economic class. */
type DeptClassLookup = (subject: string) => string | null | undefined

/**
 * What the portal receives for one line, next to the trimmed subject that was recorded.
 */
interface SubjectMapping {
  subject: string
  deptEcoClass: string
  mapped: boolean
  originalSubject: string
}

interface ReportInput {
  batchNo: string
  date: string
  unit: UnitIdentity
  detailRows: ReportLine[]
  errors: string[]
  deptClassOf: DeptClassLookup
}

/** Never fails: the caller's `errors` are carried through, for the caller to refuse. */
export function buildReimbursementReport(input: ReportInput): ReimbursementBatchReport {
  const { batchNo, date, unit, detailRows, errors, deptClassOf } = input
  // Stays parallel to the detail rows: the import rows and the notes find a line's mapping by its
  // index, so neither list may be filtered or sorted alone.
  const mappings = detailRows.map((line) =>
    mapReimbursementSubject(line.reimbursementSubject, line.deptEcoClass, deptClassOf),
  )
  const amounts = detailRows.map(({ amount }) => amount)
  return {
    batchNo,
    date,
    ...unit,
    count: detailRows.length,
    totalAmount: sumMoney(amounts),
    detailRows,
    voucherRows: voucherRowsOf(detailRows),
    importHeaders: BATCH_IMPORT_COLUMNS,
    importRows: detailRows.map((line, index) => importRowOf(line, mappings[index], unit)),
    mappingNotes: describeSubjectMappingNotes(mappings, amounts),
    errors,
  }
}

export function assertReportHasNoErrors({ errors }: { errors: string[] }) {
  if (!errors.length) return
  // Ten errors give the first eight and 另有2项.
  const more = errors.length > SHOWN_ERRORS ? [`另有${errors.length - SHOWN_ERRORS}项`] : []
  throw new Error([...errors.slice(0, SHOWN_ERRORS), ...more].join('；'))
}

function mapReimbursementSubject(
  recordedSubject: string,
  deptEcoClass: string,
  deptClassOf: DeptClassLookup,
): SubjectMapping {
  const originalSubject = toTrimmedText(recordedSubject)
  const rule = SUBJECT_MAPPINGS.get(originalSubject)
  // Without a rule the line keeps its own economic class.
  if (!rule) return { subject: originalSubject, deptEcoClass, mapped: false, originalSubject }
  // With a rule the line's class is dropped, as it belongs to the recorded subject. The class is
  // looked up for the new subject, and the rule's fallback serves when the lookup gives nothing or
  // blanks.
  return {
    subject: rule.subject,
    deptEcoClass: toTrimmedText(deptClassOf(rule.subject)) || rule.fallbackClass,
    mapped: true,
    originalSubject,
  }
}

function describeSubjectMappingNotes(mappings: SubjectMapping[], amounts: number[]): string[] {
  // A set, so that a subject gets one note however many lines bear it.
  const recordedSubjects = new Set(mappings.map(({ originalSubject }) => originalSubject))
  return [...recordedSubjects].flatMap((recorded) => {
    const rule = SUBJECT_MAPPINGS.get(recorded)
    if (!rule) return []
    // The count and the sum cover only the lines with this subject.
    const own = amounts.filter((_, index) => mappings[index].originalSubject === recorded)
    const sum = sumMoney(own)
    // A sum of zero is left out of the note.
    const total = sum ? `共 ${formatMoneyZh(sum)} 元` : ''
    return `本批含 ${own.length} 笔${recorded}${total}，导入表已按规则映射为${rule.subject}；发票登记仍保留${recorded}，${rule.followUp}`
  })
}

/** By the recorded subject: only the portal gets the mapped one. */
function voucherRowsOf(lines: ReportLine[]): BatchVoucherRow[] {
  // Groups keep the order in which their subjects first appear, which sets the numbering. Lines
  // without a subject are gathered under 未分类.
  const groups = Map.groupBy(lines, (line) => line.reimbursementSubject || '未分类')
  // Amounts of 10 for A, 5 for B and 2 for A give row 1 with 12 and row 2 with 5. Class and
  // summary are those of the first line in the group, and a group has at least one.
  return [...groups].map(([reimbursementSubject, group], index) => ({
    seq: index + 1,
    reimbursementSubject,
    amount: sumMoney(group.map(({ amount }) => amount)),
    deptEcoClass: group[0].deptEcoClass,
    summary: group[0].summary,
  }))
}

function importRowOf(line: ReportLine, sent: SubjectMapping, unit: UnitIdentity): PortalImportRow {
  // Class and subject come from the mapping, the rest from the line. Columns left blank must still
  // be present, since the row type demands every import column.
  return {
    '*单位代码': unit.unitCode,
    '*单位名称': unit.unitName,
    '*部门经济科目代码': sent.deptEcoClass,
    '*部门经济科目名称': sent.subject,
    摘要: line.summary,
    '*金额': line.amount,
    '*收款账户名称': line.payeeName,
    '*收款账户开户行': line.payeeBank,
    '*收款账户账号': line.payeeAccount,
    经办人: '',
    审核人: '',
    支付业务类型: '',
    确认不是政府采购项目支付: '是',
  }
}
