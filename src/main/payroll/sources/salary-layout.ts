/** What 工资报账 refuses in a salary workbook: columns out of place, and survivors without a total. */

import { columnIndex, columnLetter } from '../../../shared/columns.ts'
import { isIdCard18 } from '../../../shared/identity.ts'
import { formatMoneyZh } from '../../../shared/money.ts'
import type { SalaryWorkbookPerson } from '../../../shared/payroll/sources/sources.ts'
import { sumOfPeople } from '../../../shared/payroll/tables/salary-people.ts'
import { normalizeHeaderText } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { type Grid, sheetToRowArrays } from './grid.ts'
import {
  ACTIVE_PERSON_COLUMNS,
  ACTIVE_TOTAL_COLUMNS,
  type Columns,
  SURVIVOR_PERSON_COLUMNS,
  SURVIVOR_TOTAL_COLUMNS,
} from './salary-columns.ts'

export interface SalarySheets {
  active: WorkbookSheet
  survivors?: WorkbookSheet
}

interface LayoutFault {
  text: string
  /** What the columns would be if they only bear names of the unit's own. */
  likelyNames?: string
}

const LISTED_COLUMNS = 3

/**
 * A column put in, taken out or moved would give everybody wrong amounts. Sheets differ in what they
 * call their columns, so a single one that seems out of place says nothing.
 */
export function assertColumnsInPlace({ active, survivors }: SalarySheets) {
  const faults = [
    ...describeMisplaced(active, { ...ACTIVE_TOTAL_COLUMNS, ...ACTIVE_PERSON_COLUMNS }),
    ...(survivors
      ? describeMisplaced(survivors, { ...SURVIVOR_TOTAL_COLUMNS, ...SURVIVOR_PERSON_COLUMNS })
      : []),
  ]
  if (!faults.length) return
  const names = faults.flatMap(({ likelyNames }) => likelyNames ?? []).join('，')
  const renaming = names && `如果${names}，只是表头的叫法不同，请把表头改成这些名称；否则`
  throw new Error(
    `${faults.map(({ text }) => text).join('\n')}\n每一列都按固定的位置读取。${renaming}请删去多出的空列、补回删掉的列，或把对调的列换回来，保存后重试`,
  )
}

export function assertSurvivorsHaveTotals(
  sheetName: string | undefined,
  people: readonly SalaryWorkbookPerson[],
) {
  const unpaid = people.flatMap((person) => {
    const due = sumOfPeople([person], '遗属补助', '补发数')
    return due && !sumOfPeople([person], '实发合计')
      ? `${person.name}（第 ${person.rowNumber} 行，${formatMoneyZh(due)} 元）`
      : []
  })
  if (unpaid.length)
    throw new Error(
      `工资表“${sheetName}”中 ${unpaid.join('、')} 有遗属补助或补发数，但 AC 列的“合计”是 0 或空的，不会发放。要发放的，请补上合计；本月不发的，请清空此人的遗属补助和补发数。保存后重试`,
    )
}

function describeMisplaced(sheet: WorkbookSheet, columns: Columns): LayoutFault[] {
  const { 人数, ...amounts } = columns
  const places = new Map(
    Object.entries(amounts).map(([item, letters]) => [
      normalizeHeaderText(item),
      columnIndex(letters),
    ]),
  )
  const headers = readLowestHeaders(sheetToRowArrays(sheet))
  const lastPlace = Math.max(...places.values())
  const misplaced = headers.flatMap((header, column) => {
    const place = places.get(header)
    if (place === undefined || place === column) return []
    const inPlace = headers[place]
    if (places.get(inPlace) === place) return []
    // The employer's share or last month's pay may follow, beside own columns with names of the unit.
    if (column > lastPlace && inPlace && !places.has(inPlace)) return []
    const right = columnLetter(place)
    return {
      text: `“${header}”在 ${columnLetter(column)} 列，应在 ${right} 列`,
      likelyName: inPlace && !places.has(inPlace) && `${right} 列其实就是“${header}”`,
    }
  })
  if (misplaced.length < 2) return []
  const more = misplaced.length > LISTED_COLUMNS ? `；等 ${misplaced.length} 列` : ''
  const listed = misplaced.slice(0, LISTED_COLUMNS).map(({ text }) => text)
  // A known header in the place of another has been moved, and a new name would only hide that.
  const isNaming = misplaced.every(({ likelyName }) => likelyName)
  const likelyNames = misplaced.map(({ likelyName }) => likelyName).join('、')
  return [
    {
      text: `工资表“${sheet.name}”的列不在原位：${listed.join('；')}${more}`,
      ...(isNaming && { likelyNames: `“${sheet.name}”的 ${likelyNames}` }),
    },
  ]
}

/**
 * Of each column the lowest text above the first person, for group headers stand higher. Column
 * numbers, rates and 元 may stand below.
 */
function readLowestHeaders(grid: Grid): string[] {
  const firstPerson = grid.findIndex((cells) => cells.some(isIdCard18))
  const rows = grid.slice(0, Math.max(firstPerson, 0)).reverse()
  const width = Math.max(0, ...rows.map(({ length }) => length))
  return Array.from({ length: width }, (_, column) => {
    const texts = rows.map((cells) =>
      normalizeHeaderText(cells[column] ?? '').replace(/（元）$|^元$/, ''),
    )
    return texts.find((text) => /\p{L}/u.test(text)) ?? ''
  })
}
