/*
 * Creates and changes single worksheet records. The given values are first cut down to the
 * writable columns; then one transaction writes the row, refuses a second payment of the same
 * person in the same pay batch and outdates the payroll runs concerned. Personnel statuses are
 * refreshed after it, and the answer carries a possible status correction.
 */
import { newerFields } from '../../../shared/form-changes.ts'
import { recheckSalaryRowTotals } from '../../../shared/worksheets/salary.ts'
import {
  getWorksheetLocalColumns,
  plainAccountValue,
  type WorksheetDefinition,
  type WorksheetRecordValues,
  type WorksheetWriteResult,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import { type Connection, insertRow, transact, updateRow } from '../../app/database/index.ts'
import { getWorksheetById, tableNameOf } from '../definitions/index.ts'
import { listPayRows, payKeyOf } from '../identity/index.ts'
import { outdateRunsForTouchedSalaryRows, recomputeSalaryTotalsForUpdate } from '../salary/index.ts'
import { changesPerson, findStatusCorrection, refreshStatusesAfterRecordWrite } from './statuses.ts'

export async function createWorksheetRecord(
  worksheetId: string,
  given: WorksheetRecordValues,
): Promise<WorksheetWriteResult> {
  const worksheet = getWorksheetById(worksheetId)
  const values = writableRecordValues(worksheet, given)
  recheckSalaryRowTotals(worksheet, [values])
  if (!Object.keys(values).length) throw new Error('没有可写入的字段')

  // An error from any step in here undoes the insert, so the duplicate check can run after it.
  const recordId = await transact((db) => {
    const time = now().toISOString()
    const row = { ...values, md_created_at: time, md_updated_at: time }
    const id = insertRow(db, worksheet.name, row)
    // The new row is in the table by now and counts itself, so a second row under its key is the
    // duplicate.
    assertPaidOnce(db, worksheet, payKeyOf(row))
    outdateRunsForTouchedSalaryRows(db, worksheet, 'id = ?', [id])
    return id
  })
  await refreshStatusesAfterRecordWrite(worksheet, [values])
  const status = await findStatusCorrection(worksheet, recordId, values)
  return { worksheetId, worksheetName: worksheet.name, affectedRows: 1, recordId, status }
}

export async function updateWorksheetRecord(
  worksheetId: string,
  recordId: number,
  given: WorksheetRecordValues,
  /** What a form found in the fields that it changes. */
  opened: WorksheetRecordValues = {},
): Promise<WorksheetWriteResult> {
  const worksheet = getWorksheetById(worksheetId)
  const changes = writableRecordValues(worksheet, given)
  const { before, newer } = await transact((db) => {
    const stored = db.get(`SELECT * FROM ${tableNameOf(worksheet)} WHERE id = ?`, [recordId])
    if (!stored) throw new Error(`这条记录已不在“${worksheet.name}”中，修改没有保存。请刷新后重试`)
    // Compares what the form had opened with what is stored now. If a field has newer contents,
    // nothing is written and the caller gets them back.
    const newer = newerFields(stored as WorksheetRecordValues, opened, changes)
    if (newer) return { before: stored, newer }
    recomputeSalaryTotalsForUpdate(db, worksheet, recordId, changes)
    if (!Object.keys(changes).length) throw new Error('没有可更新的字段')

    // Before the update, while the row still stands in its old month.
    outdateRunsForTouchedSalaryRows(db, worksheet, 'id = ?', [recordId])
    const row = { ...changes, md_updated_at: now().toISOString() }
    updateRow(db, worksheet.name, recordId, row)
    const payKey = payKeyOf({ ...stored, ...changes })
    // Checked only when the key changes, so that a duplicate already in the table does not block
    // edits to its other fields.
    if (payKey !== payKeyOf(stored)) assertPaidOnce(db, worksheet, payKey)
    // Once more: the change may have moved the row to another month.
    outdateRunsForTouchedSalaryRows(db, worksheet, 'id = ?', [recordId])
    return { before: stored }
  })
  // Zero affected rows together with `newer` tells the caller that the change was held back.
  if (newer) return { worksheetId, worksheetName: worksheet.name, affectedRows: 0, newer }
  const after = { ...before, ...changes }
  // Both versions are passed on: after a changed card number, for example, the former person is
  // concerned as well as the new one.
  if (changesPerson(worksheet, before, after))
    await refreshStatusesAfterRecordWrite(worksheet, [before, after])
  const status = await findStatusCorrection(worksheet, recordId, changes)
  return { worksheetId, worksheetName: worksheet.name, affectedRows: 1, status }
}

/** For after the write: what is written alike the database has refused by then. */
function assertPaidOnce(db: Connection, worksheet: WorksheetDefinition, payKey: string) {
  // The written row is among those found, so one row is the normal case and a second one throws,
  // which undoes the write.
  const [row, ...others] = listPayRows(db, worksheet.name).get(payKey) ?? []
  if (others.length)
    throw new Error(
      `“${worksheet.name}”中已有此人同一工资批次的记录（证件号码 ${row.证件号码}），本次没有保存。请修改原有记录`,
    )
}

/**
 * Keeps the worksheet's local columns and silently drops other keys. A field that was not given
 * stays out, so an update leaves it alone, while an emptied one becomes null and clears the
 * column.
 */
function writableRecordValues(
  worksheet: WorksheetDefinition,
  given: WorksheetRecordValues,
): WorksheetRecordValues {
  const values: WorksheetRecordValues = {}
  for (const { columnName, name } of getWorksheetLocalColumns(worksheet)) {
    const value = plainAccountValue(name, given[columnName])
    if (value !== undefined) values[columnName] = value === '' ? null : value
  }
  return values
}
