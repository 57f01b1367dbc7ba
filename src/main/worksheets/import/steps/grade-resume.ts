/*
 * Walks through the rows in file order and changes them in place: it carries the name down,
 * rewrites the start time as year and month, and looks up the identity number by name in 人事信息. The
 * order of the rows matters, since a line without a name belongs to the last name above it. The
 * counts returned tell how many lines were completed and how many were not.
 */
import { toTrimmedText, withoutBlanks } from '../../../../shared/text.ts'
import { findWorksheetColumn } from '../../../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier } from '../../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../../definitions/index.ts'
import { findHeader, headersIn } from '../rows.ts'
import type { FileRow } from '../values.ts'

/** Counts of rows. */
export interface GradeResumePrefillResult {
  filledNameRows: number
  filledIdCardRows: number
  missingNameRows: number
  notFoundRows: number
  /**
   * Rows whose name has several records in 人事信息; their number stays empty, as the name alone
   * cannot decide.
   */
  duplicateRows: number
}

/**
 * Completes the lines of a grade résumé sheet: the name may stand only on a person's first line, the
 * identity number nowhere.
 */
export function prefillGradeResumeRows(
  db: Connection,
  rows: readonly FileRow[],
): GradeResumePrefillResult {
  const result: GradeResumePrefillResult = {
    filledNameRows: 0,
    filledIdCardRows: 0,
    missingNameRows: 0,
    notFoundRows: 0,
    duplicateRows: 0,
  }
  const headers = headersIn(rows)
  // A header that the file lacks falls back to the field name, so a filled value gets a key of its
  // own.
  const headerOf = (fieldName: string) => findHeader(headers, fieldName) ?? fieldName
  const [name, startTime, idCard] = ['姓名', '开始时间', '身份证号码'].map(headerOf)
  const idCardsByName = readIdCardsByName(db)
  let carriedName = ''
  for (const row of rows) {
    // Names A, blank, B become A, A, B with one filled row; blanks before the first name count as
    // missing.
    const ownName = withoutBlanks(row[name])
    if (ownName) carriedName = ownName
    else if (carriedName) result.filledNameRows += 1
    else result.missingNameRows += 1
    if (carriedName) row[name] = carriedName

    const yearMonth = normalizeYearMonthText(row[startTime])
    if (yearMonth) row[startTime] = yearMonth

    if (!carriedName || toTrimmedText(row[idCard])) continue
    const [knownIdCard, ...others] = idCardsByName.get(carriedName) ?? []
    // One record with an empty number counts as not found, like a name without any record.
    if (others.length) result.duplicateRows += 1
    else if (!knownIdCard) result.notFoundRows += 1
    else {
      row[idCard] = knownIdCard
      result.filledIdCardRows += 1
    }
  }
  return result
}

/** 2021.3, 2021年3月至今 and 20213 all become 202103; any other text stays. */
export function normalizeYearMonthText(value: unknown): string {
  const text = withoutBlanks(value)
  // Five digits are a year and a one-digit month. 202103 fits neither pattern and comes back as it
  // is.
  const [, year, month] =
    /^(\d{4})(\d)$/.exec(text) ?? /^(\d{4})[.\-/年](\d{1,2})(?:月.*)?$/.exec(text) ?? []
  return year ? `${year}${month.padStart(2, '0')}` : text
}

function readIdCardsByName(db: Connection): Map<string, string[]> {
  const worksheet = getWorksheetByName('人事信息')
  const name = findWorksheetColumn(worksheet, '姓名')
  const idCard = findWorksheetColumn(worksheet, '身份证号码')
  const idCards = new Map<string, string[]>()
  if (!name || !idCard) return idCards
  const rows = db.all(`
    SELECT ${quoteIdentifier(name.columnName)} AS name, ${quoteIdentifier(idCard.columnName)} AS idCard
    FROM ${tableNameOf(worksheet)}`)
  for (const row of rows) {
    const key = withoutBlanks(row.name)
    // Every record is kept, even with an equal number, so that two of them make the name
    // ambiguous.
    if (key)
      idCards.set(key, [...(idCards.get(key) ?? []), toTrimmedText(row.idCard).toUpperCase()])
  }
  return idCards
}
