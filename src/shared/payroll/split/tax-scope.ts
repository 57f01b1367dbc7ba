/** Whose tax each row of the tax file is: the regular or the school-hired staff's. */

import { normalizeIdCardKey } from '../../identity.ts'
import { roundMoney } from '../../money.ts'
import { formatPeriodZh, periodOfKey, sixDigitMonth } from '../../periods.ts'
import type { TemporaryPayrollRow } from '../../temp-payroll/row.ts'
import { listNames } from '../../text.ts'
import type { ParsedTaxFile, TaxFileRow, TaxPersonnelScope } from '../sources/sources.ts'
import { inseparableError } from './insurance-basis.ts'

/** A month's payroll of the school-hired staff. */
export interface SchoolHireLedger {
  /** None while the month is not entered. */
  rows: readonly TemporaryPayrollRow[]
  isClosed: boolean
}

/**
 * `period` is the salary month whose tax the file declares. The ledger is of that month; a unit without
 * school-hired staff has none. Once it is closed, its people have paid that tax, also those who have
 * joined the regular staff since.
 */
export function buildTaxPersonnelScope(
  tax: Pick<ParsedTaxFile, 'rows'>,
  activeIdCards: readonly string[],
  period: string,
  ledger?: SchoolHireLedger,
): TaxPersonnelScope {
  const schoolRows = ledger?.rows ?? []
  const paid = ledger?.isClosed ? schoolRows.map(({ idCard }) => normalizeIdCardKey(idCard)) : []
  const { regular, school } = splitTaxRowsByCohort(
    tax.rows,
    activeIdCards.filter((idCard) => !paid.includes(normalizeIdCardKey(idCard))),
    schoolRows.map(({ idCard }) => idCard),
    period,
  )
  const matched = new Set([...regular, ...school])
  const unmatched = tax.rows.filter((row) => !matched.has(row))
  assertNothingOwed(unmatched, period, ledger)
  assertDeclaredTaxWithheld(school, schoolRows, period)
  return { period, regular, school, unmatched }
}

function splitTaxRowsByCohort(
  rows: readonly TaxFileRow[],
  activeIdCards: readonly string[],
  schoolIdCards: readonly string[],
  period: string,
): Pick<TaxPersonnelScope, 'regular' | 'school'> {
  const active = new Set(activeIdCards.map(normalizeIdCardKey).filter(Boolean))
  const schoolHired = Map.groupBy(schoolIdCards.map(normalizeIdCardKey).filter(Boolean), String)
  const [regular, school]: TaxFileRow[][] = [[], []]
  const met = new Set<string>()
  for (const row of rows) {
    const idCard = normalizeIdCardKey(row.idCard)
    const ledgerRowCount = schoolHired.get(idCard)?.length ?? 0
    const refusal = (reason: string) => inseparableError(`${labelOf(row)}${reason}`)
    if (!Number.isFinite(row.taxAmount)) throw refusal('税额无效')
    if (met.has(idCard)) throw refusal('证件号码重复，不能分摊税额')
    if (idCard) met.add(idCard)
    if (active.has(idCard) && ledgerRowCount)
      throw refusal(
        `同时出现在在职和校聘名册。如果此人由校聘转为在职，请打开“校聘工资”${sixDigitMonth(period)}的此人，清空证件号码和个税并保存，再重新处理；税款会从在职工资中扣除`,
      )
    if (ledgerRowCount > 1) throw refusal('对应校聘工资记录重复，不能分配税额')

    if (ledgerRowCount && row.taxAmount < 0)
      throw refusal(`校聘退税${row.taxAmount.toFixed(2)}元，需核实退税凭据，不能直接冲减本期付款`)
    if (active.has(idCard)) regular.push(row)
    else if (ledgerRowCount) school.push(row)
  }
  return { regular, school }
}

/** Whoever has left since last month is still on the list, but no salary can bear the tax. */
function assertNothingOwed(
  unmatched: readonly TaxFileRow[],
  period: string,
  ledger?: SchoolHireLedger,
) {
  const owing = unmatched.filter(({ taxAmount }) => taxAmount)
  if (!owing.length) return
  const taxes = owing.map((row) => `${labelOf(row)}税额${row.taxAmount.toFixed(2)}元`)
  throw inseparableError(
    `${listNames(taxes)}，证件号码无法匹配在职或校聘名册。${adviceOnSchoolHired(period, ledger)}已经退休、离职或调出的人，请从个税文件中删去其所在行后重试；这笔税不计入本月凭证，要与本人结清后另行缴纳`,
  )
}

/** Comes first: whoever is only missing from the ledger owes a tax that the month must pay. */
function adviceOnSchoolHired(period: string, ledger?: SchoolHireLedger) {
  if (!ledger || ledger.isClosed) return ''
  return ledger.rows.length
    ? `其中有校聘人员的，请先在“校聘工资”${sixDigitMonth(period)}中补录此人或填上证件号码，再重试。`
    : `${formatPeriodZh(periodOfKey(period))}没有校聘工资；其中有校聘人员的，请先在“校聘工资”中录入或导入该月工资，再重试。`
}

function labelOf({ rowNumber, name }: TaxFileRow) {
  return `个税第${rowNumber ?? '?'}行（${name}）`
}

export function taxScopeWarnings(tax: ParsedTaxFile | undefined, missingCount: number): string[] {
  const unmatched = tax?.personnelScope?.unmatched
  if (!unmatched)
    return missingCount > 0 ? [`个税表有 ${missingCount} 人在在职工资中找不到对应记录，未回写`] : []
  const names = unmatched.map(({ name }) => name).join('、')
  return unmatched.length
    ? [`个税表有 ${unmatched.length} 人未匹配在职或校聘工资：${names}；请核对人员归属。`]
    : []
}

function assertDeclaredTaxWithheld(
  declared: readonly TaxFileRow[],
  schoolRows: readonly TemporaryPayrollRow[],
  period: string,
) {
  const keyOf = ({ idCard }: { idCard: string }) => normalizeIdCardKey(idCard)
  const declaredIdCards = new Set(declared.map(keyOf))
  for (const row of schoolRows) {
    const withheld = row.otherDeductions.personalTax ?? 0
    if (!Number.isFinite(withheld) || (withheld && !declaredIdCards.has(keyOf(row))))
      throw new Error(
        `校聘个税差异：${row.name}已扣税额无有效申报记录，请核对${period}校聘工资和个税文件。`,
      )
  }

  const withheldTax = new Map(
    schoolRows.map((row) => [keyOf(row), row.otherDeductions.personalTax]),
  )
  for (const row of declared) {
    const withheld = withheldTax.get(keyOf(row))
    if (roundMoney(withheld ?? 0) !== roundMoney(row.taxAmount))
      throw new Error(
        `校聘个税差异：${row.name}，申报${row.taxAmount.toFixed(2)}元，${period}校聘工资已扣${withheld?.toFixed(2) ?? '未填'}元；请先核对校聘工资，不重复扣入在职工资。`,
      )
  }
}
