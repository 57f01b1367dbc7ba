/** Holds a workbook against its month, and finds everything that speaks against importing it. */

import { formatMoneyZh } from '../../../shared/money.ts'
import {
  parseTemporaryPayrollRows,
  type TemporaryRowIssue,
} from '../../../shared/temp-payroll/checks.ts'
import { copyLedgerRow } from '../../../shared/temp-payroll/fields.ts'
import {
  findDuplicateTemporaryPersons,
  mergeImportedTemporaryRows,
} from '../../../shared/temp-payroll/people.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryRowContent,
} from '../../../shared/temp-payroll/row.ts'
import { messageOf } from '../../../shared/text.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  findOverlapsWithActiveStaff,
  findTemporaryPayrollPeriod,
  guessCurrentTemporaryPayrollPeriod,
  loadTemporaryPayrollRecords,
  parseYearMonthKey,
  readTemporaryPayrollUnitContext,
} from '../ledger/index.ts'
import { findDifferences } from './differences.ts'
import {
  explainDifference,
  findWrongTotals,
  type ImportedPerson,
  pairWithMonth,
} from './stated-totals.ts'
import type { TemporaryPayrollSheetParse } from './workbook.ts'

type Sheet = TemporaryPayrollSheetParse

interface Findings {
  warnings: string[]
  blockers: string[]
  issues: TemporaryRowIssue[]
}

export type ImportReview = ReturnType<typeof reviewImport>

/**
 * Gathers objections instead of stopping at the first, so that the preview can show them together;
 * the commit refuses if there is any blocker. The helpers append to the same findings, so the
 * order of the calls is the order of the messages.
 */
export function reviewImport(
  db: Connection,
  sheet: Sheet,
  otherSheets: readonly string[],
  targetPeriod?: string,
) {
  // The issues are copied because the check of totals adds its own, and the sheet's list must stay
  // as parsed: it is counted below and belongs to the content hash.
  const findings: Findings = { warnings: [], blockers: [], issues: [...sheet.issues] }
  const { blockers } = findings
  // An explicit target comes first, then the month stated in the sheet, then the guess. An empty
  // string counts as not given.
  const wanted = targetPeriod || sheet.statedMonth?.period || guessCurrentTemporaryPayrollPeriod(db)
  // May differ from the wanted month. What follows, from the archive check to the merge, concerns
  // the month returned here.
  const period = resolveTemporaryPayrollSheetPeriod(sheet, wanted, blockers)
  const unit = readTemporaryPayrollUnitContext(db)
  const current = findTemporaryPayrollPeriod(db, unit.unitKey, period)
  const isArchived = current?.status === 'archived'

  if (isArchived) blockers.push('本月校聘工资已归档，不能修改')
  checkPeople(db, period, sheet, findings)
  if (sheet.issues.length)
    blockers.push(`有 ${sheet.issues.length} 条数据不通过校验，需先在源表改正`)
  if (!sheet.rows.length) blockers.push('没有读到任何人员行；如果确实是空月，请不要导入空表')
  if (isArchived) blockers.push(`${period} 已归档，不能再导入；请先撤销归档`)

  const existing = current ? loadTemporaryPayrollRecords(db, current.id) : []
  // The merge works on copies, while sheet.rows itself goes on to the check of totals and into the
  // content hash.
  const rows = mergeRows(existing, sheet.rows.map(copyLedgerRow), blockers)
  checkDeclaredTotals(sheet, pairWithMonth(sheet.rows, existing, rows), findings)
  if (current?.has_manual_edits)
    findings.warnings.push(
      '本月含人工修改；以下列出全部旧值与新值，只有明确提供的不同值会更新，未提供字段保留。',
    )
  findings.warnings.push(...warnOfUnknowns(rows))
  const given = { sheet, otherSheets, unitName: unit.unitName, existing, rows }
  // Needs the merged rows, so it runs late, yet its messages are put ahead of the other warnings.
  findings.warnings.unshift(...findDifferences(given))
  return { period, unit, current, existing, rows, ...findings }
}

function resolveTemporaryPayrollSheetPeriod(sheet: Sheet, given: string, blockers: string[]) {
  parseYearMonthKey(given)
  const { statedMonth, title, titleMonth } = sheet
  const period = statedMonth?.period ?? given
  const { month } = parseYearMonthKey(period)
  const advice = '请确认交回的是不是本月的表'
  // The two differ only if the sheet states a month. If it says March while April was given, the
  // import is blocked and March is the month reviewed.
  if (period !== given)
    blockers.push(
      `表里写的是 ${period}，当前处理的是 ${given}，${advice}。${period} 读自${statedMonth?.place}`,
    )
  // A titleMonth of 0 means that the title names no month. This check is separate from the one
  // above, so a sheet can be blocked by both.
  if (titleMonth && titleMonth !== month) {
    const source = statedMonth
      ? `${month} 月读自${statedMonth.place}`
      : '表中没有写明年份；如果没有交错，请在表头写上“所属月份”，注明年和月'
    blockers.push(
      `标题写的是 ${titleMonth} 月，当前处理的是 ${month} 月，${advice}。标题是“${title}”，${source}`,
    )
  }
  return period
}

function checkPeople(db: Connection, period: string, { rows }: Sheet, findings: Findings) {
  for (const { label, byName } of findDuplicateTemporaryPersons(rows))
    findings.blockers.push(
      byName
        ? `「${label}」重名且缺少证件号码，无法确定身份，请补齐后重新预览`
        : `同月证件号码重复：${label}`,
    )
  // Namesakes are possible, so a match by name alone only warns; any other match blocks the
  // import.
  for (const { label, byName } of findOverlapsWithActiveStaff(db, period, rows))
    if (byName)
      findings.warnings.push(
        `「${label}」与在职人员同名，且没有证件号码可区分，请确认是不是同一个人（同一个人两边都算会让社保金额重复计入）`,
      )
    else findings.blockers.push(`与当月在职人员身份重叠：${label}`)
}

/** Where the two cannot be merged, the preview shows the workbook's people alone. */
function mergeRows(
  existing: TemporaryRowContent[],
  imported: TemporaryRowContent[],
  blockers: string[],
) {
  // A failed merge or check becomes a blocker and not an exception, so the preview can still be
  // shown.
  try {
    // The comparison below is by identity and place: a person counts as untouched only if the
    // merge hands back the very same object at the same index. Copying or reordering existing rows
    // there would send them through the check's zeros.
    const merged = mergeImportedTemporaryRows(existing, imported)
    // The check turns empty amounts into 0; whom the workbook does not mention keeps them.
    return parseTemporaryPayrollRows(merged).map((checked, place) =>
      merged[place] === existing[place] ? copyLedgerRow(existing[place]) : checked,
    )
  } catch (error) {
    blockers.push(messageOf(error))
    return imported
  }
}

/**
 * Compares the totals that the workbook declares with those computed from the merged row, since
 * stored values may have filled in what the workbook leaves out.
 */
function checkDeclaredTotals(sheet: Sheet, people: readonly ImportedPerson[], findings: Findings) {
  for (const person of people) {
    const { sheetRow, row } = person
    const paid = computeTemporaryPayrollRowTotals(row)
    const wrong = findWrongTotals(person)
    for (const { declared, total, code, label } of wrong) {
      const isComplete = paid.complete[total]
      // The one case that merely warns: an incomplete net pay in a compact sheet whose row has a
      // pre-tax net pay. Other wrong totals block the import and are recorded as issues.
      if (!isComplete && total === 'netPay' && sheet.compactNetBasis && row.preTaxNetPay !== null) {
        findings.warnings.push(
          `${row.name}：表内实发暂不能完整核实，已保留空白金额为待核实；当前实发仅为已填数据小计，不能正式输出`,
        )
        continue
      }
      const fault = '与增量合并后的金额不一致或仍有未核实项'
      const [stated, merged] = [sheetRow[declared] ?? 0, paid[total]].map(formatMoneyZh)
      // An incomplete total is only the sum of what is filled in, so the two amounts are quoted
      // only when the computed one is complete.
      const amounts = isComplete ? `（表中 ${stated}，导入后 ${merged}）` : ''
      // What is wrong with several totals is explained once.
      const isLast = total === wrong.at(-1)?.total
      const causes = isLast ? explainDifference(person, wrong, '，再重新导入') : []
      const explained = causes.map(({ cause, advice }) => `；${cause}，${advice}`).join('')
      findings.blockers.push(`${sheetRow.name}：${label}不通过校验，${fault}${amounts}${explained}`)
      findings.issues.push({ rowIndex: sheetRow.rowIndex, code, message: label + fault })
    }
  }
}

/**
 * Looks at the merged rows, so people whom the workbook does not mention can be warned about as
 * well.
 */
function warnOfUnknowns(rows: TemporaryRowContent[]): string[] {
  const warnings = rows
    .filter(
      (row) => row.preTaxNetPay !== null && !computeTemporaryPayrollRowTotals(row).complete.netPay,
    )
    .map(({ name }) => `${name}：到账待核查，请补齐个税/额外扣款及公积金扣除口径；不反推应发`)
  const withoutNumber = rows.filter(({ idCard }) => !idCard).length
  if (withoutNumber)
    warnings.push(
      `有 ${withoutNumber} 人没有填证件号码，本月只能按姓名认人：重名区分不了，与在职人员的身份重叠检测也随之降级`,
    )
  return warnings
}
