/** The salary brief, in which the personnel office lists everybody's new amounts after a raise. */

import { parseNumberLoose, roundCents, sameCents } from '../../money.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'

/** The field of 在职工资 with its column in the brief. */
export const SALARY_BRIEF_ITEMS = {
  岗位工资: '职务工资',
  薪级工资: '级别工资',
  岗位津贴: '义教津贴',
  生活补贴: '义教补贴',
}

const SALARY_BRIEF_REQUIRED_HEADERS = ['人员编号', '姓名', ...Object.values(SALARY_BRIEF_ITEMS)]

export interface SalaryBriefRecord {
  rowNumber: number
  personCode: string
  name: string
  rank: string
  /** Under the fields of 在职工资. */
  amounts: Record<string, number>
}

export interface SalaryBrief {
  title: string
  /** As 2025-01; empty when the title names none. */
  cutoff: string
  records: SalaryBriefRecord[]
  warnings: string[]
}

type Rows = readonly (readonly unknown[])[]

/** The place of the header row, looked for in the first ten rows; else -1. */
export function findSalaryBriefHeaderRow(rows: Rows): number {
  return rows.slice(0, 10).findIndex((row) => {
    const headers = row.map(withoutBlanks)
    return SALARY_BRIEF_REQUIRED_HEADERS.every((header) => headers.includes(header))
  })
}

/** `rowsAbove`: how many empty rows the sheet has before `rows`. */
export function parseSalaryBriefRows(rows: Rows, rowsAbove = 0): SalaryBrief {
  const headerRow = findSalaryBriefHeaderRow(rows)
  if (headerRow < 0)
    throw new Error(
      `不是调资简表：没有找到同时含 ${SALARY_BRIEF_REQUIRED_HEADERS.join('、')} 的表头行`,
    )
  const headers = rows[headerRow].map(withoutBlanks)
  const records = new Map<string, SalaryBriefRecord>()
  const warnings: string[] = []

  for (const [index, row] of rows.entries()) {
    const cell = (header: string) => row[headers.indexOf(header)]
    const [personCode, name] = [cell('人员编号'), cell('姓名')].map(withoutBlanks)
    const rowNumber = rowsAbove + index + 1
    if (index <= headerRow || !name || name === '合计' || toTrimmedText(row[0]) === '合计') continue
    if (!personCode) warnings.push(`第 ${rowNumber} 行 ${name} 没有人员编号，已跳过`)
    else if (records.has(personCode))
      warnings.push(
        `人员编号 ${personCode} 在简表里出现多次（第 ${rowNumber} 行 ${name}），已跳过重复行`,
      )
    else {
      const items = Object.entries(SALARY_BRIEF_ITEMS).map(
        ([field, header]) => [field, parseNumberLoose(cell(header))] as const,
      )
      const sum = roundCents(items.reduce((total, [, amount]) => total + amount, 0))
      const total = parseNumberLoose(cell('工资总额'))
      if (headers.includes('工资总额') && !sameCents(sum, total))
        warnings.push(
          `${name}（${personCode}）4 项合计 ${sum} 与工资总额 ${total} 不一致，请核对简表`,
        )
      const rank = toTrimmedText(cell('工资职级'))
      records.set(personCode, {
        rowNumber,
        personCode,
        name,
        rank,
        amounts: Object.fromEntries(items),
      })
    }
  }
  if (!records.size) throw new Error('调资简表里没有人员数据')

  const title = rows.slice(0, headerRow).flat().map(toTrimmedText).find(Boolean) ?? ''
  const [, year, month] = /截止[:：]?\s*(\d{4})[.\-年/]?(\d\d?)/.exec(title) ?? []
  const cutoff = year ? `${year}-${month.padStart(2, '0')}` : ''
  return { title, cutoff, records: [...records.values()], warnings }
}
