/** Reads the answers of the portal's salary history, whose field names vary with its edition. */

import { DEFAULT_UNIT_SETTINGS, type SalaryExportType } from '../../app/settings.ts'
import { isRecord, recordsIn } from '../../json.ts'
import { readWholeNumber } from '../../numbers.ts'
import type { Period } from '../../periods.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import type { HistoryFieldColumn } from './history.ts'

export type PortalRow = Record<string, unknown>

export interface PortalAgency {
  agencyId: string
  agencyCode: string
  agencyName: string
}

/**
 * The lower bound for both the offered years and the audited months.
 */
const FIRST_SALARY_YEAR = 2000
const YEAR_LIST_FIELDS = ['year', 'busi_year', 'business_year', 'value', 'id']
const YEAR_FIELDS = ['year', 'busi_year', 'business_year', 'sal_year', 'salary_year']
const MONTH_FIELDS = ['month', 'busi_month', 'business_month', 'sal_month', 'salary_month']
const TYPE_ID_FIELDS = ['saltype_id', 'saltypeid', 'id', 'ID', 'value', 'VALUE']
const TYPE_NAME_FIELDS = [
  'saltype_name',
  'saltypeName',
  'name',
  'NAME',
  'text',
  'TEXT',
  'label',
  'LABEL',
]

/**
 * Entries without an id are dropped, but one without a name stays and can still be the default for
 * a unit without a name.
 */
export function readAgencies(data: unknown): PortalAgency[] {
  return recordsIn(data)
    .map((entry) => ({
      agencyId: firstPresentText(entry, ['id', 'ID']),
      agencyCode: firstPresentText(entry, ['CODE', 'code', 'agency_code']),
      agencyName: firstPresentText(entry, ['NAME', 'name', 'CODENAME']),
    }))
    .filter(({ agencyId }) => agencyId)
}

/** The exact name comes first: 实验小学 must not get the salaries of 实验小学分校. */
export function matchPortalAgencyToUnit(
  agencies: readonly PortalAgency[],
  unitFullName: string,
): PortalAgency {
  if (!agencies.length) throw new Error('一体化历史工资没有返回可访问单位，请先在“一体化系统”登录')
  const unitName = unitFullName.trim()
  // Must come before the search, since any agency name includes the empty text.
  if (!unitName) return agencies[0]
  // Nameless agencies have to go for the same reason: the unit's name would include their empty
  // one.
  const named = agencies.filter(({ agencyName }) => agencyName)
  const agency =
    named.find(({ agencyName }) => withoutBlanks(agencyName) === withoutBlanks(unitName)) ??
    named.find(({ agencyName }) => agencyName.includes(unitName) || unitName.includes(agencyName))
  if (agency) return agency
  const names = named.map(({ agencyName }) => agencyName).join('、')
  throw new Error(`未匹配到本单位的历史工资数据。可用单位：${names}`)
}

/** Newest first; every year there can be when the answer names none. */
export function readSalaryYears(data: unknown, currentYear: number): number[] {
  // Takes in whatever numbers stand in these fields, at any depth. Ids and other stray numbers do
  // no harm, because only those that are also in the range below count.
  const named = new Set(
    nestedRecords(data).flatMap((entry) =>
      YEAR_LIST_FIELDS.map((field) => readWholeNumber(entry[field])),
    ),
  )
  // For 2024 this gives 25 years, from 2024 down to 2000.
  const all = Array.from(
    { length: currentYear - FIRST_SALARY_YEAR + 1 },
    (_, age) => currentYear - age,
  )
  const offered = all.filter((year) => named.has(year))
  return offered.length ? offered : all
}

/**
 * An entry without a year belongs to the year asked for. One without a month gets 0, which the
 * range check then drops. Repeated months are kept.
 */
export function readAuditedMonths(data: unknown, askedYear: number, currentYear: number): Period[] {
  return nestedRecords(data)
    .map((entry) => ({
      year: firstWholeNumber(entry, YEAR_FIELDS) ?? askedYear,
      month: firstWholeNumber(entry, MONTH_FIELDS) ?? 0,
    }))
    .filter(({ month }) => month >= 1 && month <= 12)
    .filter(({ year }) => year >= FIRST_SALARY_YEAR && year <= currentYear)
}

/** They are the longest list of the answer, wherever that stands. */
export function readSalaryTypes(data: unknown): SalaryExportType[] {
  const lists = nestedValues(data).map(recordsIn)
  // Of lists of equal length the first wins, and an answer without lists gives an empty result.
  // Entries may still lack an id or name; `mergeSalaryTypes` removes those.
  const longest = lists.reduce((found, list) => (list.length > found.length ? list : found), [])
  return longest.map((entry) => ({
    saltype_id: firstPresentText(entry, TYPE_ID_FIELDS),
    saltype_name: firstPresentText(entry, TYPE_NAME_FIELDS),
  }))
}

/** Each type stands where it first appears, under the name it last appears with. */
export function mergeSalaryTypes(
  offered: readonly SalaryExportType[],
  configured: readonly SalaryExportType[],
): SalaryExportType[] {
  // The order of the sources decides the names: an id offered as A and configured as B ends up as
  // B, and a default with that id would override both.
  const types = [...offered, ...configured, ...DEFAULT_UNIT_SETTINGS.salaryExportSaltypes]
    .map((type) => ({
      saltype_id: toTrimmedText(type.saltype_id),
      saltype_name: toTrimmedText(type.saltype_name),
    }))
    .filter(({ saltype_id, saltype_name }) => saltype_id && saltype_id !== '0' && saltype_name)
  return [...new Map(types.map((type) => [type.saltype_id, type])).values()]
}

export function readItemColumns(data: unknown): HistoryFieldColumn[] {
  // `order` is the position in the answer before the filter, so it can have gaps where items
  // without a code or name were left out.
  return recordsIn(isRecord(data) && data.itemColList)
    .map((item, order) => ({
      code: firstPresentText(item, ['field_code', 'item_code', 'sal_item_code']),
      name: firstPresentText(item, ['field_name', 'item_name', 'sal_item_name']),
      order,
      raw: item,
    }))
    .filter(({ code, name }) => code && name)
}

/** Of the first field that is there; failing that, of one that is written with blanks. */
export function firstPresentText(row: PortalRow, fields: readonly string[]): string {
  // Only null and undefined count as missing. An empty text ends the search and is returned, even
  // if a later field has more to say.
  const value =
    fields.map((field) => row[field]).find((cell) => cell !== undefined && cell !== null) ??
    Object.entries(row).find(([field]) => fields.includes(withoutBlanks(field)))?.[1]
  return toTrimmedText(value)
}

/**
 * Numbers below `lowest` are passed over, not returned: with a lowest of 1, fields holding 0 and 7
 * give 7.
 */
export function firstWholeNumber(
  row: PortalRow,
  fields: readonly string[],
  lowest = Number.NEGATIVE_INFINITY,
): number | undefined {
  return fields
    .map((field) => readWholeNumber(row[field]))
    .find((number) => number !== undefined && number >= lowest)
}

function nestedRecords(data: unknown): PortalRow[] {
  return nestedValues(data).filter(isRecord)
}

/** Every list and record in the answer, each before what it holds. */
function nestedValues(data: unknown): unknown[] {
  // Texts, numbers and null give nothing, which ends the recursion. The outer value comes first,
  // so callers that take the first match prefer the outermost.
  return data && typeof data === 'object'
    ? [data, ...Object.values(data).flatMap(nestedValues)]
    : []
}
