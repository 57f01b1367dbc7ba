import {
  findIdCardColumn,
  findStatusColumn,
  isPersonnelWorksheet,
  type PersonnelIdentitySets,
  resolvePersonnelStatus,
} from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  columnNamesOf,
  quoteIdentifier,
  type SqlValue,
  transact,
  updateRow,
} from '../../app/database/index.ts'
import { loadWorksheetDefinitions, tableNameOf } from '../definitions/index.ts'
import { isPerson, mayNamePersonSql, personPattern } from './one-person.ts'
import { rebuildPersonnelStatusIndex } from './status-index.ts'

/**
 * For after a committed change of who is listed where, which stands even if this fails: the next
 * refresh or start makes up for it. Inside a transaction `refreshPersonnelStatusesIn`.
 */
export function refreshAllPersonnelStatuses(): Promise<void> {
  return refreshStatusesOf([undefined])
}

/** The same for a few people; `undefined` stands for everybody. */
export async function refreshStatusesOf(personKeys: Iterable<string | undefined>) {
  try {
    await transact((db) => {
      for (const personKey of personKeys) refreshPersonnelStatusesIn(db, personKey)
    })
  } catch (error) {
    console.error('[personnel] 修改已保存，人员状态没有刷新', error)
  }
}

/**
 * Brings the status that each personnel worksheet shows in line with the salary worksheets. After a
 * change of one person's rows the person's key is enough: among many thousands that is much faster.
 */
export function refreshPersonnelStatusesIn(db: Connection, personKey?: string) {
  const sets = rebuildPersonnelStatusIndex(db, personKey)
  for (const worksheet of loadWorksheetDefinitions())
    refreshWorksheetPersonnelStatus(db, worksheet, sets, personKey)
}

function refreshWorksheetPersonnelStatus(
  db: Connection,
  worksheet: WorksheetDefinition,
  sets: PersonnelIdentitySets,
  personKey?: string,
) {
  const columns = statusColumnsOf(worksheet)
  if (!columns) return
  const present = columnNamesOf(db, worksheet.name)
  if (!present.has(columns.idCard) || !present.has(columns.status)) return
  const rows = db.all<{ id: number; idCard: SqlValue; status: SqlValue }>(
    `
    SELECT id,
      ${quoteIdentifier(columns.idCard)} AS idCard,
      ${quoteIdentifier(columns.status)} AS status
    FROM ${tableNameOf(worksheet)}
    WHERE ${mayNamePersonSql(columns.idCard)}`,
    [personPattern(personKey)],
  )
  const time = now().toISOString()
  for (const row of rows) {
    const resolved = resolvePersonnelStatus(row.idCard, sets)
    if (resolved === row.status || !isPerson(row.idCard, personKey)) continue
    const changes = { [columns.status]: resolved, md_updated_at: time }
    updateRow(db, worksheet.name, row.id, changes)
  }
}

/** Gives rows about to be written the status of their person, whatever their file said. */
export function applyPersonnelStatusToRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  rows: Record<string, SqlValue>[],
) {
  const columns = statusColumnsOf(worksheet)
  if (!columns || !rows.length) return
  const sets = rebuildPersonnelStatusIndex(db)
  for (const row of rows) row[columns.status] = resolvePersonnelStatus(row[columns.idCard], sets)
}

function statusColumnsOf(worksheet: WorksheetDefinition) {
  const idCard = findIdCardColumn(worksheet)?.columnName
  const status = findStatusColumn(worksheet)?.columnName
  return idCard && status && isPersonnelWorksheet(worksheet) ? { idCard, status } : undefined
}
