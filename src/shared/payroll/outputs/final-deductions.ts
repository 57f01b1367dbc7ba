/*
 * Keeps insurance deductions recovered from salary consistent between the stored report snapshots
 * and the back-pay sheet. Readers go through the snapshot parser, which throws on damage, so
 * unreadable data is not taken for "no deductions". Results are gathered from the runs by key,
 * those due in a month are written into the sheet as negative amounts, and the amounts written are
 * recorded in the snapshot by identity number. The next scheduling uses that record to remove its
 * own earlier entries before it writes. Replacing a snapshot carries its results over, and
 * deleting a run is refused while it holds a result that is not cancelled.
 */
import { roundCentsHalfAway } from '../../money.ts'
import { periodOfKey } from '../../periods.ts'
import { BACKPAY_ROW_COLUMNS, BACKPAY_SHEET_NAME, newBackpayRow } from './backpay.ts'
import {
  findReportSheet,
  type InsuranceFinalResult,
  type PayrollReportSnapshot,
  type ReportRow,
} from './report.ts'

type StoredSnapshot = string | PayrollReportSnapshot | null | undefined

export interface FinalDeductionRunRow {
  id: number
  year: number
  month: number
  archivedAt: string | null
  reportSnapshot: string | null
}

export interface FinalDeductionItem {
  /** The first run whose snapshot holds the result. */
  runId: number
  archived: boolean
  result: InsuranceFinalResult
}

const ARREARS = BACKPAY_ROW_COLUMNS.insuranceArrears
const FIRST_AMOUNT = BACKPAY_ROW_COLUMNS.basicIncrease
const INVALID_SNAPSHOT = '最终报账快照无效，不能跳过补扣记录'

/** Other words than on a generated back-pay sheet, at the same positions. */
const HEADERS = [
  '证件号码',
  '月份',
  '姓名',
  '工资类别',
  '业务年份',
  '岗位工资',
  '薪级工资',
  '岗位津贴',
  '生活补贴',
  '绩效工资',
  '教护龄津贴',
  '特（稀）教龄补贴',
  '艰苦边远津贴',
  '交通费',
  '乡镇补贴',
  '住房补贴',
  '保留绩效奖',
  '补发工资',
  '补扣工资',
  '补发一',
  '补发二',
  '补发三',
  '补发个人所得税',
  '支出一',
]

/** Fails for a damaged snapshot, which may hold deductions that must not be passed over. */
export function parseFinalReportSnapshot(stored: StoredSnapshot): PayrollReportSnapshot | null {
  // Null, undefined and empty text mean that the run has no snapshot, which is no error. The JSON
  // text "null" is one: it parses to null and fails the check for sheets below.
  if (!stored) return null
  const snapshot = typeof stored === 'string' ? parseSnapshotText(stored) : stored
  if (!Array.isArray(snapshot?.sheets)) throw new Error(INVALID_SNAPSHOT)
  const results = snapshot.insuranceFinalResults
  if (results !== undefined && !Array.isArray(results)) throw new Error('最终补扣结果损坏')
  return snapshot
}

/** Each result once, however many runs hold a copy of it. */
export function listFinalDeductionItems(
  runs: readonly FinalDeductionRunRow[],
): FinalDeductionItem[] {
  const items = new Map<string, FinalDeductionItem>()
  for (const { id, archivedAt, reportSnapshot } of runs)
    for (const result of resultsOf(reportSnapshot)) {
      if (!isComplete(result)) throw new Error('最终补扣结果不完整，停止自动安排')
      // The first run in the caller's order gives the item its run and archive state. A later copy
      // must give the same JSON text, so even the same fields in another order count as a
      // conflict.
      const first = items.get(result.key)
      if (!first) items.set(result.key, { runId: id, archived: Boolean(archivedAt), result })
      else if (JSON.stringify(first.result) !== JSON.stringify(result))
        throw new Error('最终补扣结果冲突，请核对同步/恢复结果')
    }
  return [...items.values()]
}

/**
 * A copy of the snapshot whose back-pay sheet holds the deductions due in the month. What an
 * earlier call wrote is taken out first, so that it can be repeated.
 */
export function scheduleFinalDeductionsIntoBackpaySheet(
  snapshot: PayrollReportSnapshot,
  results: readonly InsuranceFinalResult[],
  executionMonth: string,
): PayrollReportSnapshot {
  const copy = structuredClone(snapshot)
  // Executed and cancelled results are left out here, so an amount written while they were still
  // scheduled is cleared below and not written again.
  const due = results.filter(
    (result) => result.status === 'scheduled' && result.executionMonth === executionMonth,
  )
  if (due.length && !findReportSheet(copy, BACKPAY_SHEET_NAME))
    copy.sheets.push({ name: BACKPAY_SHEET_NAME, columns: [...HEADERS], rows: [] })
  const sheet = findReportSheet(copy, BACKPAY_SHEET_NAME)
  const written = copy.insuranceOutputAmounts ?? {}
  if (!sheet || !(due.length || Object.keys(written).length)) return copy

  // Clearing must come before writing: writeDeduction refuses a cell that already holds an amount,
  // so a second call would fail on what the first one wrote. An error leaves the caller's snapshot
  // as it was, since only the copy is changed.
  clearDeductions(sheet.rows, written)
  copy.insuranceOutputAmounts = {}
  for (const [idCard, ofPerson] of Map.groupBy(due, (result) => result.idCard))
    copy.insuranceOutputAmounts[idCard] = writeDeduction(sheet.rows, ofPerson)
  // Drops rows left without amounts, such as one that was added just for a deduction since
  // cleared. Empty cells count as 0, while text that is no number gives NaN and keeps its row.
  sheet.rows = sheet.rows.filter((row) =>
    row.slice(FIRST_AMOUNT).some((cell) => Number(cell) !== 0),
  )
  return copy
}

/** The text to store in place of a run's snapshot. Whoever replaces one goes through this. */
export function preserveFinalDeductionResults(
  stored: StoredSnapshot,
  replacement: StoredSnapshot,
): string | null {
  const insuranceFinalResults = resultsOf(stored)
  if (!insuranceFinalResults.length) {
    if (typeof replacement === 'string') return replacement
    return replacement ? JSON.stringify(replacement) : null
  }
  // The replacement is parsed only when there are results to carry over. The stored ones then
  // override any that the replacement brings.
  const snapshot = parseFinalReportSnapshot(replacement)
  if (!snapshot) throw new Error('包含最终补扣结果的快照不能清空')
  return JSON.stringify({ ...snapshot, insuranceFinalResults })
}

export function assertRunDeletableWithFinalDeductions(stored: StoredSnapshot) {
  if (resultsOf(stored).some((result) => result?.status !== 'cancelled'))
    throw new Error('该记录含已安排或已执行补扣，不能普通删除')
}

function parseSnapshotText(text: string): PayrollReportSnapshot | null {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new Error(INVALID_SNAPSHOT, { cause })
  }
}

function resultsOf(stored: StoredSnapshot) {
  return parseFinalReportSnapshot(stored)?.insuranceFinalResults ?? []
}

/**
 * The parts must add up to the amount after rounding: 0.1 and 0.2 give 0.30000000000000004, which
 * matches 0.3. An empty list of parts fails too, because its sum of 0 cannot equal a positive
 * amount.
 */
function isComplete(result: InsuranceFinalResult | null) {
  if (!result?.key || !result.unitKey || !result.idCard) return false
  const { status, amount, details } = result
  return (
    ['scheduled', 'executed', 'cancelled'].includes(status) &&
    amount > 0 &&
    Array.isArray(details) &&
    details.every(
      (part) => Number.isFinite(part?.amount) && Number.isFinite(part.historyDeducted),
    ) &&
    roundCentsHalfAway(details.reduce((sum, part) => sum + part.amount, 0)) === amount
  )
}

function clearDeductions(rows: ReportRow[], written: Record<string, number>) {
  for (const [idCard, amount] of Object.entries(written)) {
    const [row] = rowsOfPerson(rows, idCard)
    // The cell must still hold exactly the number recorded. A missing row, a changed amount or the
    // same number as text stops the run, so that a manual edit is not lost.
    if (row?.[ARREARS] !== amount) throw new Error('补发支出一已被修改，不能覆盖')
    row[ARREARS] = ''
  }
}

/** Writes one person's deductions as one negative amount, and answers it. */
function writeDeduction(rows: ReportRow[], results: readonly InsuranceFinalResult[]): number {
  const { idCard, name, executionMonth } = results[results.length - 1]
  const { year, month } = periodOfKey(executionMonth)
  const found = rowsOfPerson(rows, idCard)
  if (found.length > 1) throw new Error('补发同人多行，需先核对批次')
  const row = found[0] ?? newBackpayRow(idCard, name, year, month)
  if (Number(row[ARREARS])) throw new Error('已有补发支出一，禁止覆盖或自动叠加')
  if (!found.length) rows.push(row)
  // Rounds after each addition so that no binary fractions pile up. Deductions of 120.50 and 30.25
  // put -150.75 into the cell, and the same -150.75 goes into the record that the next clearing
  // compares with.
  const total = results.reduce((sum, { amount }) => roundCentsHalfAway(sum + amount), 0)
  row[ARREARS] = -total
  return -total
}

function rowsOfPerson(rows: readonly ReportRow[], idCard: string) {
  return rows.filter((row) => String(row[0]) === idCard)
}
