/** Where the month would pay otherwise than the workbook says or means, the gravest first. */

import { normalizeNameKey } from '../../../shared/identity.ts'
import { formatMoneyZh } from '../../../shared/money.ts'
import {
  computeTemporaryPayrollRowTotals,
  type TemporaryPayrollRow,
  type TemporaryRowContent,
} from '../../../shared/temp-payroll/row.ts'
import { normalizeHeaderText } from '../../../shared/text.ts'
import {
  comparableTotals,
  explainDifference,
  findKeptAmounts,
  type ImportedPerson,
  keyOf,
  pairWithMonth,
  RENAME_COLUMNS,
} from './stated-totals.ts'
import type { TemporaryPayrollSheetParse } from './workbook.ts'

export interface SheetAndMonth {
  sheet: TemporaryPayrollSheetParse
  /** Sheets of the workbook that hold pay too, and were not read. */
  otherSheets: readonly string[]
  unitName: string
  /** The month before and after the import. */
  existing: readonly TemporaryPayrollRow[]
  rows: readonly TemporaryRowContent[]
}

/**
 * Limits the search for causes to differences in the net pay.
 */
const NET_PAY = [{ total: 'netPay' }] as const

/**
 * Each check returns an empty list when it has nothing to say, so a sheet without differences
 * yields no lines. The order of the calls is the order in which the user reads them.
 */
export function findDifferences(given: SheetAndMonth): string[] {
  return [
    ...otherUnit(given),
    ...unreadSheets(given),
    ...paidTwice(given),
    ...hiddenPeople(given),
    ...otherNetPay(given),
    ...keptNetPay(given),
    ...missingPeople(given),
    ...given.sheet.warnings,
    ...cutAccounts(given),
  ]
}

/** Schools shorten their names, but keep the order of the signs. */
function otherUnit({ sheet, unitName }: SheetAndMonth): string[] {
  // Remarks in brackets are left out, and either side may be the shortened one.
  const [shorter, longer] = [sheet.unitName, unitName]
    .map((name) => normalizeHeaderText(name).replace(/（[^）]*）/g, ''))
    .sort((a, b) => a.length - b.length)
  // Walks the longer name once and moves on in the shorter at each sign that matches. 云溪一中 against
  // 云溪第一中学 matches 云, 溪, 一 and 中, so `place` reaches 4, the full length, and nothing is said. An
  // empty name passes too, as 0 equals 0.
  let place = 0
  for (const sign of longer) if (sign === shorter[place]) place++
  if (place === shorter.length) return []
  return [`表上的单位名称是“${sheet.unitName}”，不是本单位“${unitName}”。请确认没有选错文件`]
}

function unreadSheets({ sheet, otherSheets }: SheetAndMonth): string[] {
  if (!otherSheets.length) return []
  const others = otherSheets.map((name) => `“${name}”`).join('、')
  return [
    `本次只读取工作表“${sheet.sheetName}”，没有读取同样有工资的${others}。请确认读的是本月的表`,
  ]
}

/**
 * Finds people of the month whose name is in the sheet under another ID number. The import would
 * add a second row beside the stored one, and both would be paid. Rows without a number on either
 * side are passed over.
 */
function paidTwice({ sheet, existing }: SheetAndMonth): string[] {
  const missing = missingWithPay(sheet, existing).filter(({ idCard }) => idCard)
  const namesakes = Map.groupBy(missing, ({ name }) => normalizeNameKey(name))
  return sheet.rows.flatMap(({ name, idCard }) =>
    (idCard ? (namesakes.get(normalizeNameKey(name)) ?? []) : []).map(
      (other) =>
        `${name}：本月已有证件号码为 ${other.idCard} 的一条，实发 ${netPayText(other)}；表中的证件号码是 ${idCard}，两条都会发工资。如果是同一个人，请在导入后移除旧的一条`,
    ),
  )
}

function hiddenPeople({ sheet: { totalsDifference: found } }: SheetAndMonth): string[] {
  if (!found) return []
  const [stated, people] = [found.stated, found.people].map(formatMoneyZh)
  // A stated 6,000 against people who add up to 9,000 points to rows that are hidden in Excel but
  // read here; the reverse points to a person or an amount left out.
  const advice =
    found.stated < found.people
      ? '表中可能有隐藏或筛选掉的人，他们也会导入并发工资'
      : '表中可能漏了人或金额'
  return [
    `表中“${found.label}”的${found.amountName}是 ${stated}，上面各人相加是 ${people}。${advice}，请核对`,
  ]
}

/**
 * Compares what each person would be paid with what the sheet states, and names the causes of a
 * difference. Rows with a `declaredNetPay` are left out.
 */
function otherNetPay({ sheet, existing, rows }: SheetAndMonth): string[] {
  const people = pairWithMonth(sheet.rows, existing, rows).filter(
    ({ sheetRow }) => sheetRow.declaredNetPay === undefined,
  )
  // Many people can share one cause, so each advice is kept once and follows all the lines.
  const advice = new Set<string>()
  const lines = people.filter(missesStatedNetPay).map((person) => {
    const { name, statedNetPay } = person.sheetRow
    const causes = explainDifference(person, NET_PAY)
    for (const cause of causes) advice.add(cause.advice)
    const stated = `表中${sheet.statedNetPayName}是 ${formatMoneyZh(statedNetPay ?? 0)}`
    const paid = `导入后实发 ${netPayText(person.row)}`
    return `${name}：${stated}，${[paid, ...causes.map(({ cause }) => cause)].join('；')}`
  })
  // Without a stated net pay there is nothing to compare with, so the unread amounts themselves
  // are reported, one line for each column with all its people.
  const unstated = people.flatMap(({ sheetRow: { name, unread, statedNetPay, isPaidAsStated } }) =>
    statedNetPay === null && !isPaidAsStated ? unread.map((one) => ({ ...one, person: name })) : [],
  )
  for (const [column, amounts] of Map.groupBy(unstated, ({ name }) => name)) {
    const texts = amounts.map(({ person, amount }) => `${person} ${formatMoneyZh(amount)}`)
    lines.push(`“${column}”没有读入：${texts.join('、')}`)
    advice.add(RENAME_COLUMNS)
  }
  return [...lines, ...advice]
}

/** A cent of rounding is no difference. */
function missesStatedNetPay(person: ImportedPerson): boolean {
  // The stated amount may agree with any of the comparable totals. If none fits, a person paid as
  // stated is reported only when amounts kept from the month explain it.
  const { statedNetPay: stated, isPaidAsStated } = person.sheetRow
  if (stated === null || comparableTotals(person).some(({ netPay }) => isNearly(stated, netPay)))
    return false
  return !isPaidAsStated || findKeptAmounts(person, NET_PAY).length > 0
}

/** The stored amount after insurance decides the net pay, and does not follow the earnings. */
function keptNetPay({ sheet, existing, rows }: SheetAndMonth): string[] {
  // Concerns only people whose stored row has this amount while the sheet brings none. With 2,700
  // stored and earnings going from 3,000 to 3,100, the pay stays at 2,700, which the user would
  // hardly expect.
  return pairWithMonth(sheet.rows, existing, rows).flatMap(({ sheetRow, row, stored }) => {
    if (!stored || stored.preTaxNetPay === null || sheetRow.preTaxNetPay !== null) return []
    // A stated net pay has been compared already.
    if (sheetRow.declaredNetPay !== undefined || sheetRow.statedNetPay !== null) return []
    const [from, to] = [stored, row].map((one) => computeTemporaryPayrollRowTotals(one).grossPay)
    if (from === to) return []
    return [
      `${row.name}：应发由 ${formatMoneyZh(from)} 变为 ${formatMoneyZh(to)}，但仍按原来的扣五险后个税前金额 ${formatMoneyZh(stored.preTaxNetPay)} 发放，实发 ${netPayText(row)}。请在导入后打开此人，改正或清空该金额`,
    ]
  })
}

/** An import removes nobody, so a corrected sheet goes on paying whom it no longer has. */
function missingPeople({ sheet, existing }: SheetAndMonth): string[] {
  // If the sheet shares nobody with the month, it is taken for another group of staff, and naming
  // everyone else would be noise. A namesake under another key is left out here; `paidTwice` names
  // them when both rows have an ID number.
  const keys = new Set(sheet.rows.map(keyOf))
  const names = new Set(sheet.rows.map(({ name }) => normalizeNameKey(name)))
  const isSameGroup = existing.some((row) => keys.has(keyOf(row)))
  const missing = missingWithPay(sheet, existing).filter(
    ({ name }) => !names.has(normalizeNameKey(name)),
  )
  if (!isSameGroup || !missing.length) return []
  const people = missing.map((row) => `${row.name} ${netPayText(row)}`).join('、')
  return [
    `本月已有、表中没有的 ${missing.length} 人会保留，照发工资：${people}。已经离开的，请在导入后移除`,
  ]
}

/**
 * People of the month whom the sheet lacks and who would still be paid. The amount after insurance
 * goes before the earnings, so a stored 0 there means no pay even if there are earnings; only null
 * falls back to them.
 */
function missingWithPay(
  sheet: TemporaryPayrollSheetParse,
  existing: readonly TemporaryRowContent[],
) {
  const keys = new Set(sheet.rows.map(keyOf))
  return existing.filter(
    (row) =>
      !keys.has(keyOf(row)) &&
      (row.preTaxNetPay ?? computeTemporaryPayrollRowTotals(row).grossPay) > 0,
  )
}

/**
 * Excel keeps 15 significant digits of a number, so the end of a longer card number cannot be
 * recovered from the cell.
 */
function cutAccounts({ sheet }: SheetAndMonth): string[] {
  const people = sheet.rows.filter(({ isAccountCut }) => isAccountCut).map(({ name }) => name)
  if (!people.length) return []
  return [
    `${people.join('、')}：银行卡号被 Excel 存成了数字，末尾几位已丢失，没有导入。请把该列设为文本后重新填写，或导入后在人员资料中填写`,
  ]
}

function netPayText(row: TemporaryRowContent): string {
  return formatMoneyZh(computeTemporaryPayrollRowTotals(row).netPay)
}

/**
 * Lets a difference of 0.01 pass despite floating point error, but not one of 0.02.
 */
function isNearly(a: number, b: number): boolean {
  return Math.abs(a - b) < 0.015
}
