/** The two checks of the sheet 补发工资: person by person, and its tax as a whole. */

import { normalizeIdCardKey } from '../../identity.ts'
import { formatMoneyZh, parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import { explainUnlistedTax } from '../month/pay-causes.ts'
import { regularTaxRows, type SalaryWorkbookPerson, type TaxFileRow } from '../sources/sources.ts'
import { resolvePersonByIdentity } from '../tables/identity-review.ts'
import { indexPeopleByName } from '../tables/salary-people.ts'
import { splitBackpayIncreaseDeduction } from '../write-back/write-back-plan.ts'
import { BACKPAY_SHEET_NAME, type BackpayAmountKind, backpayAmount } from './backpay.ts'
import { findReportSheet, type ReportRow } from './report.ts'
import {
  amountMismatch,
  type CheckOutcome,
  causedBy,
  type Finding,
  type ReviewInput,
  skipped,
} from './review-findings.ts'

/**
 * What the person checks share: the sheet's rows and the arrears by normalised ID number, and an
 * index of the people of the salary table.
 */
type Backpay = ReturnType<typeof readBackpay>

/**
 * With a salary workbook its people are the starting point; without one the sheet is held against
 * the local table. Arrears and repeated people are checked in both cases.
 */
export function checkPersonBackpay(input: ReviewInput): CheckOutcome {
  const backpay = readBackpay(input)
  const outcome = input.salary
    ? compareWithWorkbook(input.salary.activePeople, backpay, input)
    : compareWithTable(backpay, input)
  const findings = [...compareArrears(backpay), ...findRepeatedPeople(input), ...outcome.findings]
  // The hints about signs go in front, but only when something else was found; a wrong sign alone
  // doesn't make a finding.
  return { ...outcome, findings: findings.length ? [...explainSigns(input), ...findings] : [] }
}

/**
 * Compares the tax file's total, less what belongs to nobody on the payroll, with the tax deducted
 * in the sheet. If the file declares 1000 and 120 of it is off the payroll, the sheet must show
 * 880.
 */
export function checkBackpayTaxTotal(input: ReviewInput): CheckOutcome {
  const { tax, activePeople, resolveIdCard } = input
  if (!tax) return skipped('未提供个税文件，跳过补发工资个税核对')
  const people = new Set(activePeople.map(({ idCard }) => idCard))
  // Holds row objects, not ID numbers. The test on `tax.rows` below therefore relies on
  // `regularTaxRows` handing back the same objects.
  const onPayroll = new Set(
    regularTaxRows(tax).filter(({ idCard }) => people.has(resolveIdCard(idCard))),
  )
  // Rows whose tax rounds to zero are left out, as they neither change the total nor need a
  // warning.
  const offPayroll = tax.rows.filter((row) => roundMoney(row.taxAmount) && !onPayroll.has(row))
  const offPayrollTax = sumMoney(offPayroll.map(({ taxAmount }) => taxAmount))
  const mismatch = amountMismatch('补发工资明细个税扣款', {
    sourceValue: sumMoney([tax.totalTax, -offPayrollTax]),
    reportValue: sumMoney(backpayRowsOf(input).map((row) => deducted(row, 'taxDeduction'))),
  })
  const findings = causedBy(whoseTaxDiffers(input, [...onPayroll]), mismatch)
  // If the tax file was split by personnel, the unmatched people of that split are named instead
  // of the rows found here.
  const unmatched = tax.personnelScope?.unmatched ?? offPayroll
  if (unmatched.length)
    findings.push(unmatchedTaxWarning(unmatched, offPayrollTax, Boolean(tax.personnelScope)))
  const checkedCount = tax.rows.length
  const summary = `已核对 ${checkedCount} 条个税记录与补发工资明细个税扣款合计`
  return { checkedCount, summary, findings }
}

/**
 * A repeated person keeps only the last row in the map, which is why `findRepeatedPeople` goes
 * back to the sheet. Several arrears of one person are added up: 100 and 50 become 150.
 */
function readBackpay(input: ReviewInput) {
  const rows = new Map(backpayRowsOf(input).map((row) => [idCardOf(row), row]))
  const arrears = new Map<string, number>()
  for (const { idCard, amount } of input.tables.active.deductionClassifications) {
    const key = normalizeIdCardKey(idCard)
    arrears.set(key, sumMoney([arrears.get(key) ?? 0, amount]))
  }
  return { rows, arrears, people: indexPeopleByName(input.activePeople) }
}

/** Two amounts of the wrong sign always end in differences, which alone don't tell their cause. */
function explainSigns(input: ReviewInput): Finding[] {
  // Puts all the people concerned into one warning, or gives none if nobody matches.
  const explain = (isMeant: (row: ReportRow) => boolean, text: string): Finding[] => {
    const names = backpayRowsOf(input).filter(isMeant).map(nameOf)
    return names.length ? [{ severity: 'warning', message: `${names.join('、')} ${text}` }] : []
  }
  return [
    ...explain(
      (row) => !input.salary && backpayAmount(row, 'basicDeduction') < 0,
      '的补发工资是负数，按本地工资数据报账时不能这样扣回。请把它改为 0，扣回另行办理；或改用工资表 Excel 兼容模式，把负数填在工资表的补发列。',
    ),
    ...explain(
      (row) => backpayAmount(row, 'taxDeduction') > 0,
      '的个税是负数（退税），不能随工资报账办理。请核实退税凭据并另行办理，换用不含退税的个税文件；「在职工资」的补扣工资还是负数的，请改为 0。然后重新生成。',
    ),
  ]
}

/**
 * Starts from the arrears, not from the sheet, so a person whose row is missing is compared too,
 * with an empty row. The column holds deductions as negative amounts, hence the turned sign.
 */
function compareArrears({ rows, arrears, people }: Backpay): Finding[] {
  return [...arrears].flatMap(([idCard, sourceValue]) =>
    amountMismatch('保险补缴', {
      name: people.byIdCard.get(idCard)?.name,
      idCard,
      sourceValue,
      reportValue: roundMoney(-backpayAmount(rows.get(idCard) ?? [], 'insuranceArrears')),
    }),
  )
}

/**
 * The first row of a person is accepted and each further one is an error, so three rows give two
 * errors.
 */
function findRepeatedPeople(input: ReviewInput): Finding[] {
  return [...Map.groupBy(backpayRowsOf(input), idCardOf)].flatMap(([idCard, rows]) =>
    rows.slice(1).map(
      (row): Finding => ({
        severity: 'error',
        message: `补发工资存在重复人员：${nameOf(row)}，请核对个税及保险补缴，已停止生成。`,
        name: nameOf(row),
        idCard,
      }),
    ),
  )
}

/**
 * Goes through the sheet's rows and passes over those whose ID number the local table doesn't
 * have. The names of the two totals double as the table's field names.
 */
function compareWithTable(backpay: Backpay, input: ReviewInput): CheckOutcome {
  const findings = backpayRowsOf(input).flatMap((row) => {
    const person = backpay.people.byIdCard.get(idCardOf(row))
    if (!person) return []
    const who = { name: person.name || nameOf(row), idCard: person.idCard }
    const { increase, deduction } = totalsOfRow(row, backpay)
    return Object.entries({ 补发工资: increase, 补扣工资: deduction }).flatMap(
      ([field, reportValue]) =>
        amountMismatch(field, {
          ...who,
          databaseValue: parseNumberLoose(person.values[field]),
          reportValue,
        }),
    )
  })
  // Only the integrated mode counts as checked here. In another mode the count is 0, though
  // differences found above are still reported.
  const checkedCount = input.dataSourceMode === 'integrated' ? backpay.rows.size : 0
  const summary = checkedCount
    ? `一体化模式已核对 ${checkedCount} 条补发工资明细与本地在职工资表`
    : '一体化模式无工资表源，跳过工资表逐人源值核对'
  return { checkedCount, summary, findings }
}

/**
 * Goes through the workbook's people and compares their two totals with both the local table and
 * the sheet. The workbook's amount is the reference in each comparison.
 */
function compareWithWorkbook(
  people: readonly SalaryWorkbookPerson[],
  backpay: Backpay,
  { resolveIdCard, allowIdentityFallback }: ReviewInput,
): CheckOutcome {
  const counted = people.flatMap((source) => {
    const idCard = resolveIdCard(source.idCard)
    const { increase, deduction: own } = splitBackpayIncreaseDeduction(source)
    // The workbook's own deduction excludes tax and arrears, so they are added before comparing:
    // 100, 30 of tax and 50 of arrears make 180.
    const deduction = sumMoney([
      own,
      source.values.当月个人所得税,
      backpay.arrears.get(idCard) ?? 0,
    ])
    // People without an ID number, and those with neither an increase nor a deduction, are dropped
    // and don't count as checked.
    return idCard && (increase || deduction) ? { source, idCard, increase, deduction } : []
  })
  const findings = counted.flatMap(({ source, idCard, increase, deduction }) => {
    const who = { name: source.name, idCard }
    const { person } = resolvePersonByIdentity('在职工资', who, backpay.people, {
      allowIdentityFallback,
    })
    const stored = (field: string) => ({ databaseValue: parseNumberLoose(person?.values[field]) })
    // The resolved number comes first, then the one in the workbook. If neither has a row, an
    // empty one keeps the comparison going.
    const row = backpay.rows.get(idCard) ?? backpay.rows.get(source.idCard) ?? []
    const reported = totalsOfRow(row, backpay)
    const increased = { ...who, sourceValue: increase }
    const reduced = { ...who, sourceValue: deduction }
    return [
      ...(person ? [] : [missingPersonError(who)]),
      ...amountMismatch('补发工资', { ...increased, ...stored('补发工资') }),
      ...amountMismatch('补扣工资', { ...reduced, ...stored('补扣工资') }),
      ...amountMismatch('补发工资明细-补发', { ...increased, reportValue: reported.increase }),
      ...amountMismatch('补发工资明细-补扣', { ...reduced, reportValue: reported.deduction }),
    ]
  })
  const summary = counted.length
    ? `已逐人核对 ${counted.length} 条工资表补发补扣、在职工资表和补发工资明细`
    : '工资表未发现本月补发补扣人员'
  return { checkedCount: counted.length, summary, findings }
}

function missingPersonError(who: { name: string; idCard: string }): Finding {
  return {
    severity: 'error',
    message: `${who.name} 的工资表有补发/补扣，但本地在职工资表找不到该人员，不能推送。`,
    ...who,
    suggestion: '请先导入或修正本地在职工资数据。',
  }
}

/** An amount that somebody typed, or that an earlier list left behind, looks like tax. */
function whoseTaxDiffers(input: ReviewInput, declared: readonly TaxFileRow[]): string | undefined {
  // Gives the first explanation that fits: people whom the tax file doesn't list, then the first
  // row whose tax differs from the declared one.
  const taxes = new Map(
    declared.map(({ idCard, taxAmount }) => [input.resolveIdCard(idCard), taxAmount]),
  )
  const { arrears, people } = readBackpay(input)
  const listed = new Set(input.tax?.rows.map(({ idCard }) => input.resolveIdCard(idCard)))
  // People with arrears are left to the loop below, which can name the arrears as the amount to
  // keep.
  const unlisted = backpayRowsOf(input)
    .filter((row) => !listed.has(idCardOf(row)) && !arrears.has(idCardOf(row)))
    .map((row) => ({ name: nameOf(row), tax: deducted(row, 'taxDeduction') }))
    .filter(({ tax }) => tax)
  if (unlisted.length) return explainUnlistedTax(unlisted, '「在职工资」的补扣工资')
  for (const row of backpayRowsOf(input)) {
    const idCard = idCardOf(row)
    const [tax, late] = [taxes.get(idCard) ?? 0, arrears.get(idCard) ?? 0]
    // Refunds are passed over because `deducted` never goes below zero and so could not equal a
    // negative tax.
    if (tax < 0 || deducted(row, 'taxDeduction') === roundMoney(tax)) continue
    const held = parseNumberLoose(people.byIdCard.get(idCard)?.values.补扣工资)
    // The table's 补扣工资 is to hold tax and arrears together: with 30 of tax and 50 of arrears the
    // advice is 80, and with neither it is 0.
    const due = sumMoney([tax, late])
    return `${nameOf(row)} 的补扣工资是 ${formatMoneyZh(held)} 元，个税文件中此人的税额是 ${formatMoneyZh(tax)} 元。如果没有别的款项要扣，请在「在职工资」中把此人的补扣工资改为 ${due ? formatMoneyZh(due) : 0}，再重新生成`
  }
  return undefined
}

/**
 * The text depends on whether the file was split by personnel; only the unsplit one states the
 * total, while `sourceValue` carries it in both.
 */
function unmatchedTaxWarning(
  rows: readonly TaxFileRow[],
  total: number,
  isSplit: boolean,
): Finding {
  const list = rows
    .map(({ name, idCard, taxAmount }) => `${name || idCard} ${formatMoneyZh(taxAmount)}`)
    .join('、')
  return {
    severity: 'warning',
    message: isSplit
      ? `个税文件中有 ${rows.length} 人未匹配在职或校聘工资（${list}），请核对人员归属`
      : `个税文件中有 ${rows.length} 人不在在职工资表（${list}），合计 ${formatMoneyZh(total)} 元不从工资中扣除，随五险一金凭证按源文件缴纳`,
    fieldName: '不在在职工资表的个税',
    sourceValue: total,
    suggestion: '临时人员等外部人员属正常；若是本单位在职人员，请核对是否漏导入在职工资',
  }
}

/** A final deduction stands in the arrears' column too, but not in the table's 补扣工资. */
function totalsOfRow(row: ReportRow, { arrears }: Backpay) {
  const deductions: BackpayAmountKind[] = ['basicDeduction', 'performanceDeduction', 'taxDeduction']
  // The arrears' column counts only for people with classified arrears. With -100 basic, -30 tax
  // and -50 in that column, the deduction is 180 for them and 130 for others.
  if (arrears.has(idCardOf(row))) deductions.push('insuranceArrears')
  return {
    increase: sumMoney([
      backpayAmount(row, 'basicIncrease'),
      backpayAmount(row, 'performanceIncrease'),
    ]),
    deduction: sumMoney(deductions.map((kind) => deducted(row, kind))),
  }
}

/**
 * Turns a negative cell into a positive deduction: -30 gives 30. A positive cell gives 0, so one
 * person's refund can't hide part of another's deduction in a sum.
 */
function deducted(row: ReportRow, kind: BackpayAmountKind) {
  return Math.max(0, -backpayAmount(row, kind))
}

/**
 * A missing sheet reads as one without rows, so the checks still run and compare with nothing
 * listed.
 */
function backpayRowsOf(input: ReviewInput) {
  return findReportSheet(input, BACKPAY_SHEET_NAME)?.rows ?? []
}

/**
 * The ID number and the name are read by position, first and third, so the sheet's leading columns
 * must keep their order.
 */
function idCardOf(row: ReportRow) {
  return normalizeIdCardKey(row[0])
}

function nameOf(row: ReportRow) {
  return toTrimmedText(row[2])
}
