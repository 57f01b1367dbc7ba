/** Which rows of a salary table count, and which of them carries a person. */

import { normalizeIdCardKey, normalizeNameKey } from '../../identity.ts'
import { parseNumberLoose, parseNumberOrKeepText, roundMoney, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  type WorksheetDefinition,
  type WorksheetField,
  type WorksheetValue,
  worksheetColumnType,
} from '../../worksheets/worksheets.ts'

/** A stored row. The columns of the salary tables bear the names of their fields. */
export interface SalaryRow {
  id: number
  [fieldName: string]: WorksheetValue | undefined
}

export interface SalaryTable {
  worksheet: WorksheetDefinition
  rows: readonly SalaryRow[]
}

/** Table name → all its rows, read once for everything that one run works out. */
export type SalaryTableRowsCache = ReadonlyMap<string, readonly SalaryRow[]>

export interface SalaryTablePerson {
  idCard: string
  name: string
  /** The id of the main row. */
  rowId: number
  /** Amounts summed over the person's batches; everything else from the main row. */
  values: Record<string, number | string>
}

/** One person with the current row of each batch. */
export interface PersonRows {
  idCard: string
  name: string
  rows: SalaryRow[]
}

export interface PeopleIndex<Person> {
  byIdCard: Map<string, Person>
  /** Under the name without its blanks. */
  byName: Map<string, Person[]>
}

const NON_AMOUNT_SALARY_FIELDS: ReadonlySet<string> = new Set([
  '月份',
  '部门内序号',
  '业务年度',
  '序号',
  '人数',
  '年龄',
  '工龄（年）',
  '参加工作时间',
])

/** The people in the order of their first rows; with a batch code, as that batch alone has them. */
export function listSalaryTablePeople(table: SalaryTable, batchCode?: string): SalaryTablePerson[] {
  const { name: tableName, fields } = table.worksheet
  if (!hasField(table, '证件号码')) throw new Error(`${tableName} 缺少证件号码字段`)
  const counted =
    batchCode && hasField(table, '工资批次编码')
      ? table.rows.filter((row) => batchCodeOfRow(row) === batchCode)
      : table.rows

  return groupCurrentRowsByPerson(counted).map(({ idCard, name, rows }) => {
    const mainRow = pickMainBatchRow(rows)
    const values: SalaryTablePerson['values'] = {}
    for (const field of fields)
      values[field.name] = isSummableAmountField(field)
        ? sumOfRows(rows, field.name)
        : parseNumberOrKeepText(mainRow[field.name])
    return { idCard, name, rowId: mainRow.id, values }
  })
}

/** Of several rows of one person and batch only the newest counts. */
export function groupCurrentRowsByPerson(rows: readonly SalaryRow[]): PersonRows[] {
  const people = new Map<string, SalaryRow[]>()
  for (const row of rows) {
    const idCard = normalizeIdCardKey(row.证件号码)
    const current = people.get(idCard)
    if (current) keepNewestOfBatch(current, row)
    else if (idCard) people.set(idCard, [row])
  }
  return Array.from(people, ([idCard, rows]) => ({
    idCard,
    name: toTrimmedText(pickMainBatchRow(rows).姓名),
    rows,
  }))
}

function keepNewestOfBatch(current: SalaryRow[], row: SalaryRow) {
  const position = current.findIndex((other) => batchCodeOfRow(other) === batchCodeOfRow(row))
  if (position < 0) current.push(row)
  else if (row.id > current[position].id) current[position] = row
}

export function indexPeopleByName<Person extends { idCard: string; name: string }>(
  people: readonly Person[],
): PeopleIndex<Person> {
  return {
    byIdCard: new Map(people.map((person) => [person.idCard, person])),
    byName: Map.groupBy(people, ({ name }) => normalizeNameKey(name)),
  }
}

/** Batch 001 before 002 before any other; among equals the newest row. */
export function pickMainBatchRow(rows: readonly SalaryRow[]): SalaryRow {
  const rankOf = (row: SalaryRow) => ['002', '001'].indexOf(batchCodeOfRow(row))
  return rows.reduce((main, row) =>
    (rankOf(row) - rankOf(main) || row.id - main.id) > 0 ? row : main,
  )
}

export function batchCodeOfRow(row: SalaryRow): string {
  return toTrimmedText(row.工资批次编码)
}

export function idCardBatchKey(idCard: unknown, batchCode: string): string {
  return `${normalizeIdCardKey(idCard)}\0${batchCode}`
}

export function isSummableAmountField(field: WorksheetField): boolean {
  return worksheetColumnType(field) === 'REAL' && !NON_AMOUNT_SALARY_FIELDS.has(field.name)
}

export function hasField({ worksheet }: SalaryTable, fieldName: string): boolean {
  return worksheet.fields.some(({ name }) => name === fieldName)
}

export function sumOfRows(rows: readonly SalaryRow[], fieldName: string): number {
  return roundMoney(rows.reduce((sum, row) => sum + parseNumberLoose(row[fieldName]), 0))
}

/** What the people have in these fields together; a field that their table lacks counts 0. */
export function sumOfPeople(
  people: readonly { values: Readonly<Record<string, unknown>> }[],
  ...fieldNames: string[]
): number {
  return sumMoney(
    people.flatMap(({ values }) => fieldNames.map((name) => parseNumberLoose(values[name]))),
  )
}
