/*
 * Completes township forms from what the salary and personnel worksheets know about the same
 * people. Both fill functions change the given rows in place and draw on `readPeople`, which
 * brings the differing column names of the three sources into one normalized shape. Numbers are
 * best filled before units, because the unit lookup tries the identity number first and falls back
 * on the name. An ambiguous name is left alone in either step.
 */
import { normalizeIdCardKey, normalizeNameKey } from '../../../../shared/identity.ts'
import { toTrimmedText } from '../../../../shared/text.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier } from '../../../app/database/index.ts'
import { findWorksheetByName, tableNameOf } from '../../definitions/index.ts'
import type { ColumnRow } from '../values.ts'

/**
 * Each list names possible columns in order of preference; the first that the worksheet has is
 * read.
 */
interface PersonSource {
  worksheetName: string
  idCardFields: readonly string[]
  nameFields: readonly string[]
  unitFields: readonly string[]
}

const SALARY_FIELDS = {
  idCardFields: ['证件号码'],
  nameFields: ['姓名', '姓名*'],
  unitFields: ['单位名称', '单位名称*', '单位全称', '单位'],
}
const ACTIVE: PersonSource = { worksheetName: '在职工资', ...SALARY_FIELDS }
const RETIRED: PersonSource = { worksheetName: '退休工资', ...SALARY_FIELDS }
const PERSONNEL: PersonSource = {
  worksheetName: '人事信息',
  idCardFields: ['身份证号码', '身份证号'],
  nameFields: ['姓名'],
  unitFields: ['单位名称', '单位全称', '单位'],
}

/**
 * Gives approval forms without identity numbers the one that the name has elsewhere. Of two people
 * with one name in the form nobody can tell whose it is.
 */
export function fillTownshipImportIdCards(
  db: Connection,
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
) {
  const idCardColumn = firstColumn(worksheet, ['身份证号', '身份证号码', '证件号码', '证件号码*'])
  const nameColumn = firstColumn(worksheet, ['姓名', '姓名*'])
  if (!idCardColumn || !nameColumn) return

  const idCards = buildNameToIdCardCandidates(db)
  // Rows are grouped by normalized name, and the destructuring looks at the first two of a group.
  // A second row, as with 张三 and 张 三, sets `namesake` and rules the whole group out.
  for (const [name, [row, namesake]] of Map.groupBy(rows, (it) =>
    normalizeNameKey(it[nameColumn]),
  )) {
    if (namesake || normalizeIdCardKey(row[idCardColumn])) continue
    // A name with two or more known numbers is as unusable as an unknown one, so the cell stays
    // empty.
    const [idCard, ...others] = idCards.get(name) ?? []
    if (idCard && !others.length) row[idCardColumn] = idCard
  }
}

/** The identity numbers that the personnel and salary worksheets know under each name. */
export function buildNameToIdCardCandidates(db: Connection): Map<string, Set<string>> {
  const idCards = new Map<string, Set<string>>()
  // The sets count a number once however many worksheets hold it: someone in both 在职工资 and 退休工资
  // under one number still has a single candidate.
  for (const { idCard, name } of [ACTIVE, PERSONNEL, RETIRED].flatMap((it) => readPeople(db, it)))
    if (idCard && name) idCards.set(name, (idCards.get(name) ?? new Set()).add(idCard))
  return idCards
}

/** Replaces the units of the forms by those that the system knows. */
export function fillTownshipImportUnits(
  db: Connection,
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
) {
  const unitColumn = firstColumn(worksheet, ['单位'])
  const idCardColumn = firstColumn(worksheet, ['身份证号'])
  const nameColumn = firstColumn(worksheet, ['姓名'])
  // One of the two person columns is enough to look up a unit.
  if (!unitColumn || (!idCardColumn && !nameColumn)) return

  const unitByIdCard = new Map<string, string>()
  const unitsByName = new Map<string, Set<string>>()
  for (const { idCard, name, unit } of [ACTIVE, RETIRED, PERSONNEL].flatMap((source) =>
    readPeople(db, source),
  )) {
    if (!unit) continue
    // The first source with a unit wins for an identity number, so the order 在职工资, 退休工资, 人事信息
    // matters here. By name all units are collected instead, to show whether they disagree.
    if (idCard && !unitByIdCard.has(idCard)) unitByIdCard.set(idCard, unit)
    if (name) unitsByName.set(name, (unitsByName.get(name) ?? new Set()).add(unit))
  }

  for (const row of rows) {
    const [unitOfName, ...otherUnits] =
      unitsByName.get(normalizeNameKey(row[nameColumn ?? ''])) ?? []
    // The number decides if it is known. Otherwise the name counts, but only with exactly one
    // unit; failing both, the unit written in the form stays.
    const unit =
      unitByIdCard.get(normalizeIdCardKey(row[idCardColumn ?? ''])) ??
      (otherUnits.length ? undefined : unitOfName)
    if (unit) row[unitColumn] = unit
  }
}

/**
 * A source whose worksheet or identity column does not exist contributes nobody.
 */
function readPeople(db: Connection, source: PersonSource) {
  const worksheet = findWorksheetByName(source.worksheetName)
  const idCard = worksheet && firstColumn(worksheet, source.idCardFields)
  if (!idCard) return []
  // A missing name or unit column is selected as NULL, which keeps the shape of the rows the same
  // for all sources.
  const column = (fields: readonly string[]) => {
    const name = firstColumn(worksheet, fields)
    return name ? quoteIdentifier(name) : 'NULL'
  }
  return db
    .all(`
      SELECT ${quoteIdentifier(idCard)} AS idCard,
        ${column(source.nameFields)} AS name,
        ${column(source.unitFields)} AS unit
      FROM ${tableNameOf(worksheet)}`)
    .map((row) => ({
      idCard: normalizeIdCardKey(row.idCard),
      name: normalizeNameKey(row.name),
      unit: toTrimmedText(row.unit),
    }))
}

function firstColumn(
  worksheet: WorksheetDefinition,
  fields: readonly string[],
): string | undefined {
  // The order of `fields` decides, not the order of the columns in the worksheet.
  return fields.map((field) => findWorksheetColumn(worksheet, field)).find(Boolean)?.columnName
}
