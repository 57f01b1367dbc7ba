/*
 * Works out, without changing anything, what moving one person from 在职工资 to 退休工资 would involve. A
 * single selected row leads to the ID number, which then gathers the person's rows in both tables.
 * Batches found on both sides block the whole transfer, and the preview carries the reason as a
 * message. The full rows are returned beside the preview, and the text helpers turn missing
 * columns and blank cells into labels.
 */
import { normalizeCodeKey, normalizeIdCardKey } from '../../../shared/identity.ts'
import { distinct } from '../../../shared/lists.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { RetirementTransferPreview } from '../../../shared/worksheets/retirement.ts'
import {
  findWorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { type Connection, quoteIdentifier, type Row } from '../../app/database/index.ts'
import { getWorksheetByName, tableNameOf } from '../definitions/index.ts'
import { isPerson, mayNamePersonSql, personPattern } from '../identity/index.ts'

interface RetirementTransferPlan {
  preview: RetirementTransferPreview
  /** The person's rows of 在职工资, by batch. */
  activeRows: SalaryRow[]
}

export type SalaryRow = Row & { id: number }

/** Finds everything the person has in 在职工资 and what stands in the way in 退休工资. */
export function buildRetirementTransferPlan(
  db: Connection,
  recordId: number,
): RetirementTransferPlan {
  const active = getWorksheetByName('在职工资')
  const retired = getWorksheetByName('退休工资')
  // Missing columns are refused before any row is read, so the later lookups by these names can
  // rely on them.
  const idCardColumn = requireSalaryColumn(active, '证件号码')
  const batchColumn = requireSalaryColumn(active, '工资批次编码')
  const retiredBatchColumn = requireSalaryColumn(retired, '工资批次编码')

  const selected = db.get(`SELECT * FROM ${tableNameOf(active)} WHERE id = ?`, [recordId])
  if (!selected) throw new Error('未找到选中的在职工资记录')
  const idCard = toTrimmedText(selected[idCardColumn])
  // An empty key would find everybody who has no number.
  if (!normalizeIdCardKey(idCard))
    throw new Error('选中的在职工资记录缺少证件号码，不能转入退休工资')

  // Covers all the person's batches, not just the selected row, because a transfer moves the
  // person as a whole.
  const activeRows = rowsOfPerson(db, active, idCard)
  if (!activeRows.length) throw new Error('未找到该人员的在职工资批次记录')
  // Batch codes are normalized on both sides, so a mere difference in spelling that the
  // normalizing removes does not hide a duplicate.
  const retiredBatches = new Set(
    rowsOfPerson(db, retired, idCard).map((row) => normalizeCodeKey(row[retiredBatchColumn])),
  )
  const duplicates = activeRows.filter((row) =>
    retiredBatches.has(normalizeCodeKey(row[batchColumn])),
  )
  const duplicateBatches = batchLabels(active, duplicates)
  // One shared batch is enough to refuse: with three active batches of which one is already in
  // 退休工资, canApply is false and the message names that one.
  return {
    activeRows,
    preview: {
      canApply: duplicates.length === 0,
      message: duplicates.length
        ? `退休工资已存在同身份证、同批次记录：${duplicateBatches.join('、')}`
        : undefined,
      sourceWorksheetId: active.worksheetId,
      sourceWorksheetName: active.name,
      targetWorksheetId: retired.worksheetId,
      targetWorksheetName: retired.name,
      idCard,
      name: textOf(active, selected, '姓名'),
      activeRowCount: activeRows.length,
      batches: batchLabels(active, activeRows),
      duplicateBatches,
    },
  }
}

/**
 * A worksheet without the column gives the same empty text as a blank cell. Where the column has
 * to exist, requireSalaryColumn throws instead.
 */
export function textOf(worksheet: WorksheetDefinition, row: Row, fieldName: string): string {
  const column = findWorksheetColumn(worksheet, fieldName)
  return column ? toTrimmedText(row[column.columnName]) : ''
}

function rowsOfPerson(db: Connection, worksheet: WorksheetDefinition, idCard: string) {
  const idCardColumn = requireSalaryColumn(worksheet, '证件号码')
  const batchColumn = requireSalaryColumn(worksheet, '工资批次编码')
  const personKey = normalizeIdCardKey(idCard)
  // The SQL condition narrows the rows by a pattern, and isPerson then decides on the normalized
  // number. Sorting by batch, then id, gives the rows and the batch labels a steady order.
  return db
    .all<SalaryRow>(
      `
      SELECT *
      FROM ${tableNameOf(worksheet)}
      WHERE ${mayNamePersonSql(idCardColumn)}
      ORDER BY ${quoteIdentifier(batchColumn)}, id`,
      [personPattern(personKey)],
    )
    .filter((row) => isPerson(row[idCardColumn], personKey))
}

function batchLabels(worksheet: WorksheetDefinition, rows: readonly Row[]): string[] {
  // Several rows of one batch give one label, so there can be fewer labels than rows.
  return distinct(rows.map((row) => salaryBatchLabel(worksheet, row)))
}

function salaryBatchLabel(worksheet: WorksheetDefinition, row: Row): string {
  const name = textOf(worksheet, row, '工资批次名称')
  const code = textOf(worksheet, row, '工资批次编码')
  // A name 五月 with code A1 gives 五月(A1); if one of them is blank the other stands alone.
  return name && code ? `${name}(${code})` : name || code || '未记录批次'
}

function requireSalaryColumn(worksheet: WorksheetDefinition, fieldName: string): string {
  const column = findWorksheetColumn(worksheet, fieldName)
  if (!column) throw new Error(`${worksheet.name} 缺少字段：${fieldName}`)
  return column.columnName
}
