/** Salary tables made of a few rows, for the rules that need no database. */

import { readFileSync } from 'node:fs'
import type { SalaryWorkbookPerson } from '../../src/shared/payroll/sources/sources.ts'
import type { SalaryRow, SalaryTable } from '../../src/shared/payroll/tables/salary-people.ts'
import type { WorksheetDefinition } from '../../src/shared/worksheets/worksheets.ts'
import { inventIdCard } from './school.ts'

/**
 * 甲 has index 901, which gives month 2, day 6 and serial 902, so a birthday on 6 February 1980.
 * Indexes this high keep clear of the serials in a small invented school.
 */
export const ID_CARDS = {
  甲: inventIdCard(1980, 901),
  乙: inventIdCard(1981, 902),
  丙: inventIdCard(1982, 903),
  丁: inventIdCard(1983, 904),
}

export type Someone = keyof typeof ID_CARDS

/**
 * The path is resolved against this module, not the working directory, and the file is read once,
 * on import.
 */
const DEFINITIONS: WorksheetDefinition[] = JSON.parse(
  readFileSync(new URL('../../docs/data/worksheets-retained.json', import.meta.url), 'utf8'),
)

/** A row of March 2025, not yet stored. */
export function rowOf(name: Someone, batchCode: string, fields: Partial<SalaryRow> = {}) {
  const person = { 姓名: name, 证件号码: ID_CARDS[name], 工资批次编码: batchCode }
  // `fields` comes last, so a test can replace any default, the month for instance.
  return { 业务年度: 2025, 月份: 3, 工资类别编码: '002', ...person, ...fields }
}

/** The shipped table with these rows, numbered from 1. */
export function tableOf(
  name: string,
  rows: readonly Partial<SalaryRow>[],
  lackingFields: string[] = [],
): SalaryTable {
  const worksheet = DEFINITIONS.find((definition) => definition.name === name)
  if (!worksheet) throw new Error(`No worksheet ${name}`)
  // Filtering makes a new list, so a field left out here is still in the shared definition for the
  // next table.
  const fields = worksheet.fields.filter((field) => !lackingFields.includes(field.name))
  return {
    worksheet: { ...worksheet, fields },
    rows: rows.map((row, index) => ({ id: index + 1, ...row })),
  }
}

/**
 * Passing another `idCard` gives a person whose name and number don't belong together in ID_CARDS.
 */
export function workbookPerson(
  name: Someone,
  values: Record<string, number>,
  idCard = ID_CARDS[name],
): SalaryWorkbookPerson {
  return { idCard, name, account: '', rowNumber: 4, values }
}
