import { normalizeIdCardKey } from '../../shared/identity.ts'
import {
  AUDIT_DIRECTION_LABELS,
  type AuditCellRef,
  type AuditDirection,
  auditConsistency,
  type ConsistencyAuditApplyResult,
  type ConsistencyAuditIssue,
  isSettleable,
} from '../../shared/personnel/audit.ts'
import { ID_CARD_FIELD_ALIASES } from '../../shared/personnel/audit-rules.ts'
import { cellText, type FieldRow, firstField } from '../../shared/personnel/table.ts'
import { now } from '../app/clock.ts'
import type { Connection } from '../app/database/index.ts'
import { findWorksheetByName, getWorksheetByName } from '../worksheets/definitions/index.ts'
import { refreshPersonnelStatusesIn } from '../worksheets/identity/index.ts'
import { outdateRunsForTouchedSalaryRows } from '../worksheets/salary/index.ts'
import { fieldWriter, findFieldTable, readFieldTable } from './tables.ts'

interface Cell extends AuditCellRef {
  idCard: string
}

export function runConsistencyAudit(db: Connection) {
  return auditConsistency((name) => findFieldTable(db, name), now().toISOString())
}

/** Writes nothing unless both sides of every difference are still as the audit saw them. */
export function applyConsistencyAudit(
  db: Connection,
  direction: AuditDirection,
  issues: readonly ConsistencyAuditIssue[],
): ConsistencyAuditApplyResult {
  const differences = issues.filter(isSettleable)
  const cells = differences.flatMap(({ idCard, source, master }) => [
    { ...source, idCard },
    { ...master, idCard },
  ])
  for (const [name, group] of Map.groupBy(cells, ({ worksheetName }) => worksheetName))
    assertUnchanged(db, name, group)

  const isToMaster = direction === 'source-to-master'
  const writes = differences.map(({ source, master }) =>
    isToMaster ? { ...master, value: source.value } : { ...source, value: master.value },
  )
  for (const [name, group] of Map.groupBy(writes, ({ worksheetName }) => worksheetName))
    writeCells(db, name, group)
  if (writes.length) refreshPersonnelStatusesIn(db)

  const skippedRows = issues.length - writes.length
  const action = AUDIT_DIRECTION_LABELS[isToMaster ? direction : 'master-to-source']
  return {
    updatedRows: writes.length,
    skippedRows,
    messages: [`${action}：更新 ${writes.length} 项，跳过 ${skippedRows} 项`],
  }
}

function assertUnchanged(db: Connection, worksheetName: string, cells: readonly Cell[]) {
  if (!findWorksheetByName(worksheetName) || cells.some(({ recordId }) => !recordId))
    throw new Error('审计记录已变化，请重新审计后再确认')
  const table = readFieldTable(db, worksheetName)
  const rows = new Map<unknown, FieldRow>(table.rows.map((row) => [row.id, row]))
  const idCardField = firstField(table, ID_CARD_FIELD_ALIASES)
  const isUnchanged = ({ recordId, idCard, fieldName, value, updatedAt }: Cell) => {
    const row = rows.get(recordId)
    return (
      row &&
      idCardField &&
      table.fields.includes(fieldName) &&
      normalizeIdCardKey(row[idCardField]) === normalizeIdCardKey(idCard) &&
      cellText(row, fieldName) === value &&
      cellText(row, 'md_updated_at') === (updatedAt ?? '')
    )
  }
  if (!cells.every(isUnchanged))
    throw new Error('审计来源或目标已变化，本批未写入，请重新审计后再确认')
}

function writeCells(db: Connection, worksheetName: string, cells: readonly AuditCellRef[]) {
  const ids = JSON.stringify(cells.map(({ recordId }) => recordId))
  outdateRunsForTouchedSalaryRows(
    db,
    getWorksheetByName(worksheetName),
    'id IN (SELECT value FROM json_each(?))',
    [ids],
  )
  const writer = fieldWriter(db, worksheetName)
  // An empty text in a number column would count as 0 in an average.
  for (const { recordId, fieldName, value } of cells)
    writer.update(Number(recordId), { [fieldName]: value || null })
}
