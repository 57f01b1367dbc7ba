/*
 * Reads people from the register's sheet, splits their packed cells into child records and writes
 * these in one transaction. Cells are taken by fixed position, so the sheet must carry the title
 * of its layout, or nothing is done. ChildWriter looks for each record among the person's stored
 * rows and then inserts it, updates it or leaves it unchanged. It loads a worksheet's rows once
 * and keeps them current in memory, so later records of the same file see what earlier ones wrote.
 */
import { toTrimmedText, withoutBlanks } from '../../../../shared/text.ts'
import { isPersonnelWorksheet } from '../../../../shared/worksheets/personnel.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../../shared/worksheets/worksheets.ts'
import { now } from '../../../app/clock.ts'
import {
  type Connection,
  insertRow,
  type Row,
  transact,
  updateRow,
} from '../../../app/database/index.ts'
import { readExternalWorkbook, type WorkbookSheet } from '../../../workbooks/index.ts'
import { getWorksheetByName, tableNameOf } from '../../definitions/index.ts'
import { refreshPersonnelStatusesIn } from '../../identity/index.ts'
import { recordImportedRow } from '../batches.ts'
import { findLayoutPeople } from '../layout-people.ts'
import {
  findSpecialLayout,
  type SheetLayout,
  selectImportSheet,
  sheetHasLayoutTitle,
} from '../layouts.ts'
import { sameImportValue } from '../values.ts'
import { parseEducationCell, parseWorkHistoryLine, splitListCell } from './staff-cells.ts'

const ID_CARD = '教职工身份证号'

/** Places of the packed cells in a row of the register. */
const CELLS = {
  name: 2,
  idCard: 4,
  fullTimeEducation: 10,
  highestEducation: 11,
  teachingStage: 16,
  teachingSubject: 17,
  certificateNumber: 18,
  registrationValidity: 19,
  classes: 26,
  workHistory: 34,
}

type StaffMember = Record<keyof typeof CELLS, string>

/** One row for a child worksheet; `keys` name the fields by which it is found again. */
interface ChildRecord {
  worksheetName: string
  values: Record<string, string>
  /**
   * Field names, not columns; a key without a value in this record takes no part in the search.
   */
  keys: string[]
}

/** Spreads what the staff register packs into single cells over the four child worksheets. */
export async function importStaffRegisterChildRecords(
  filePath: string,
  worksheet: WorksheetDefinition,
  batchId: number,
) {
  const sheet = selectImportSheet(await readExternalWorkbook(filePath), worksheet)
  const layout = findSpecialLayout(worksheet.name)
  if (!layout || !sheetHasLayoutTitle(sheet, layout)) return
  const records = readStaffMembers(sheet, layout).flatMap(childRecordsOf)
  if (!records.length) return

  const counts = await transact((db) => {
    const writer = new ChildWriter(db, batchId)
    for (const record of records) writer.upsert(record)
    // Runs after the last record and in the same transaction, so the statuses are drawn from the
    // finished rows and a failure here takes the child rows back too.
    if (
      records.some(({ worksheetName }) => isPersonnelWorksheet(getWorksheetByName(worksheetName)))
    )
      refreshPersonnelStatusesIn(db)
    return writer.counts
  })
  console.log(
    `[hr-detail child import] 子表增量写入：新增 ${counts.inserted}，更新 ${counts.updated}，未变化 ${counts.unchanged}`,
  )
}

function readStaffMembers(sheet: WorkbookSheet, layout: SheetLayout): StaffMember[] {
  const people = findLayoutPeople(sheet, layout, layout.hardcodedHeaders ?? [])
  return people.rows
    .map((row) => {
      const texts = people.sheet.rows[row]
      // CELLS counts from 0: idCard at 4 is the fifth cell of the row.
      const cells = Object.entries(CELLS).map(([name, at]) => [name, toTrimmedText(texts[at])])
      const member: StaffMember = Object.fromEntries(cells)
      return { ...member, idCard: withoutBlanks(member.idCard) }
    })
    .filter(({ idCard }) => idCard !== '')
}

function childRecordsOf(member: StaffMember): ChildRecord[] {
  const record = (worksheetName: string, values: Record<string, string>, keys: string[]) => ({
    worksheetName,
    values: { [ID_CARD]: member.idCard, 姓名: member.name, ...values },
    keys: [ID_CARD, ...keys],
  })
  // Keyed by person and kind, so a changed school updates the row for 全日制 or 最高 and does not add a
  // second one. An empty cell makes no record.
  const education = (kind: string, cell: string) =>
    cell
      ? [record('教职工学历', { 学历类别: kind, ...parseEducationCell(cell) }, ['学历类别'])]
      : []
  const certificate = {
    学段: member.teachingStage,
    学科: member.teachingSubject,
    证书号码: member.certificateNumber,
    定期注册有效期: member.registrationValidity,
  }
  // One filled certificate field is enough for a record. With a certificate number the row is
  // found by that number; without one, by stage and subject.
  return [
    ...education('全日制', member.fullTimeEducation),
    ...education('最高', member.highestEducation),
    ...(Object.values(certificate).some(Boolean)
      ? [
          record(
            '教职工教师资格',
            certificate,
            member.certificateNumber ? ['证书号码'] : ['学段', '学科'],
          ),
        ]
      : []),
    ...splitListCell(member.classes).map((name) =>
      record('教职工任教信息', { 任教班级: name }, ['任教班级']),
    ),
    ...splitListCell(member.workHistory).map((line) =>
      record('教职工工作履历', parseWorkHistoryLine(line), [
        '开始时间',
        '结束时间',
        '工作单位',
        '职务岗位',
        '说明',
      ]),
    ),
  ]
}

class ChildWriter {
  readonly counts = { inserted: 0, updated: 0, unchanged: 0 }
  readonly #db: Connection
  readonly #batchId: number
  /**
   * Taken once, so all rows of one import carry the same time.
   */
  readonly #time = now().toISOString()
  /** The stored rows of each person, newest first. */
  readonly #stored = new Map<string, Map<string, Row[]>>()

  constructor(db: Connection, batchId: number) {
    this.#db = db
    this.#batchId = batchId
  }

  /** What the file leaves empty is never cleared. */
  upsert({ worksheetName, values, keys }: ChildRecord) {
    const worksheet = getWorksheetByName(worksheetName)
    const columnOf = (field: string) => findWorksheetColumn(worksheet, field)?.columnName
    // Holds just the fields that have both a column and a value; only these are compared and
    // written later.
    const row: Row = Object.fromEntries(
      Object.entries(values).flatMap(([field, value]) => {
        const column = columnOf(field)
        return column && value ? [[column, value]] : []
      }),
    )
    const idCardColumn = columnOf(ID_CARD)
    if (!idCardColumn) return

    const people = this.#storedRows(worksheet, idCardColumn)
    const ownRows = people.get(values[ID_CARD]) ?? []
    // The line "2010 某某中学" has no end and no post, so it is matched by person, start, unit and
    // explanation, whatever a stored row holds in the other two. The person's own column always
    // remains among the keys.
    const keyColumns = keys.map(columnOf).filter((column) => column && row[column])
    // The rows are ordered newest first, so of several matches the newest is taken.
    const found = ownRows.find((stored) =>
      keyColumns.every((column) => String(stored[column ?? ''] ?? '') === row[column ?? '']),
    )
    if (found) this.#update(worksheet, found, row)
    else people.set(values[ID_CARD], [this.#insert(worksheet, row), ...ownRows])
  }

  #insert(worksheet: WorksheetDefinition, row: Row): Row {
    const id = insertRow(this.#db, worksheet.name, {
      ...row,
      md_created_at: this.#time,
      md_updated_at: this.#time,
    })
    recordImportedRow(this.#db, this.#batchId, worksheet.name, id)
    this.counts.inserted += 1
    return { ...row, id }
  }

  #update(worksheet: WorksheetDefinition, stored: Row, row: Row) {
    const changed = Object.keys(row).filter(
      (column) => !sameImportValue(stored[column], row[column]),
    )
    if (!changed.length) {
      this.counts.unchanged += 1
      return
    }
    // The old values must be copied before Object.assign below overwrites them in the cached row.
    const previous = Object.fromEntries(changed.map((column) => [column, stored[column]]))
    const changes = Object.fromEntries(changed.map((column) => [column, row[column]]))
    updateRow(this.#db, worksheet.name, stored.id, { ...changes, md_updated_at: this.#time })
    // Unlike an insert, an update is recorded with its previous values, limited to the columns
    // that changed.
    recordImportedRow(this.#db, this.#batchId, worksheet.name, Number(stored.id), previous)
    Object.assign(stored, row)
    this.counts.updated += 1
  }

  #storedRows(worksheet: WorksheetDefinition, idCardColumn: string): Map<string, Row[]> {
    let people = this.#stored.get(worksheet.name)
    if (!people) {
      // The whole table is read on first use and grouped by identity number. Grouping keeps the
      // descending id order within each person, on which the search in upsert relies.
      const rows = this.#db.all(`SELECT * FROM ${tableNameOf(worksheet)} ORDER BY id DESC`)
      people = Map.groupBy(rows, (row) => String(row[idCardColumn] ?? ''))
      this.#stored.set(worksheet.name, people)
    }
    return people
  }
}
