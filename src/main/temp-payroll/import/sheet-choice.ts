/** Which sheet of a workbook is meant: some schools keep one for each month. */

import { monthOfWord, periodOfKey, withMonthsInDigits } from '../../../shared/periods.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { normalizeHeaderText } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { openTemporaryPayrollSheet, type TemporaryPayrollSheet } from './workbook.ts'

/** `others` hold people with pay too, and nothing tells them from the chosen one. */
export function chooseSheet(sheets: readonly WorkbookSheet[], targetPeriod: string) {
  const named = sheets.filter(({ name }) => normalizeHeaderText(name).includes('临时人员工资'))
  const eligible = named.length ? named : sheets
  const paying = eligible.filter(({ name }) => !/考勤|代发/.test(name)).flatMap(openIfPaying)
  const ofMonth = paying.filter((opened) => isOfMonth(opened, targetPeriod))
  const [first, ...others] = (ofMonth.length ? ofMonth : paying).map(({ sheet }) => sheet)
  return { sheet: first ?? eligible[0], others: others.map(({ name }) => name) }
}

function openIfPaying(sheet: WorkbookSheet): TemporaryPayrollSheet[] {
  try {
    const opened = openTemporaryPayrollSheet(sheet)
    return opened.lines.some((line) => line.kind === 'person' && line.hasPay()) ? [opened] : []
  } catch {
    return [] // It has no columns of a payroll.
  }
}

/** By its own month; else by its title, else by its name. */
function isOfMonth({ sheet, lines, heading }: TemporaryPayrollSheet, period: string) {
  const people = lines.filter(({ kind }) => kind === 'person')
  const own = people.map((line) => line.statedMonth).find(Boolean) || heading.statedMonth?.period
  if (own) return own === period
  const target = periodOfKey(period)
  const month = heading.titleMonth || monthOfName(sheet.name)
  const named = fullMonthOfName(sheet.name)
  return month === target.month && (!named || periodOfKey(named).year === target.year)
}

/** 2025年1月 or 25年1月; the empty text where the name has no year. */
function fullMonthOfName(name: string): string {
  const text = withMonthsInDigits(name.trim())
  return parseYearMonth(text) || parseYearMonth(`20${text}`)
}

function monthOfName(name: string): number {
  const full = fullMonthOfName(name)
  if (full) return periodOfKey(full).month
  const month = name.match(/(\d{1,2}|[一二三四五六七八九十]{1,2})\s*月/)?.[1] ?? name.trim()
  return Number(month) || monthOfWord(month)
}
