/** An apply previews again inside its transaction, and writes only what is still as confirmed. */

import {
  compareSalaryWithMaster,
  compareTeacherDetailWithMaster,
  compareTownshipWithMaster,
  MASTER_ID_FIELD,
} from '../../shared/personnel/hr-previews.ts'
import {
  confirmHrSyncSelection,
  type HrSyncConfirmedChange,
  type HrSyncDiff,
  type HrSyncResult,
} from '../../shared/personnel/hr-sync.ts'
import { PERSONNEL_MASTER_WORKSHEET } from '../../shared/personnel/table.ts'
import { requireWorksheetColumn } from '../../shared/worksheets/worksheets.ts'
import type { Connection } from '../app/database/index.ts'
import { getWorksheetByName } from '../worksheets/definitions/index.ts'
import { refreshPersonnelStatusesIn } from '../worksheets/identity/index.ts'
import { fieldWriter, findFieldTable, readFieldTable } from './tables.ts'

type Confirmed = readonly HrSyncConfirmedChange[]

export function previewHrMasterSyncFromSalary(db: Connection) {
  const lookups = {
    posts: readLookup(db, '岗位工资对照', '金额'),
    grades: readLookup(db, '薪级工资对照', '薪级工资'),
  }
  return compareSalaryWithMaster(readFieldTable(db, '在职工资'), readMaster(db), lookups)
}

export function previewTeacherDetailMasterSync(db: Connection) {
  return compareTeacherDetailWithMaster(
    readFieldTable(db, '在编教职工基本信息'),
    readMaster(db),
    findFieldTable(db, '教职工学历'),
  )
}

export function previewTownshipMasterSync(db: Connection) {
  return compareTownshipWithMaster(readFieldTable(db, '乡镇补贴'), readMaster(db))
}

export function applyHrMasterSyncFromSalary(db: Connection, confirmed: Confirmed): HrSyncResult {
  const diffs = confirmHrSyncSelection(previewHrMasterSyncFromSalary(db).diffs, confirmed)
  const result = writeDiffs(db, diffs, { takesName: true })
  refreshPersonnelStatusesIn(db)
  return result
}

export function applyTeacherDetailMasterSync(db: Connection, confirmed: Confirmed): HrSyncResult {
  const result = writeDiffs(
    db,
    confirmHrSyncSelection(previewTeacherDetailMasterSync(db).diffs, confirmed),
  )
  refreshPersonnelStatusesIn(db)
  return result
}

export function applyTownshipMasterSync(db: Connection, confirmed: Confirmed) {
  const { updatedRows, affectedRows } = writeDiffs(
    db,
    confirmHrSyncSelection(previewTownshipMasterSync(db).diffs, confirmed),
  )
  return { updatedRows, affectedRows }
}

/** `takesName`: a new person gets the source's name although it is no change of its own. */
function writeDiffs(
  db: Connection,
  diffs: readonly HrSyncDiff[],
  { takesName = false } = {},
): HrSyncResult {
  const master = fieldWriter(db, PERSONNEL_MASTER_WORKSHEET)
  // A source that lists a new person twice adds one person.
  const inserted = new Map<string, number>()
  for (const { idCard, name, masterRecordId = inserted.get(idCard), changes } of diffs) {
    const values = Object.fromEntries(
      changes.map(({ fieldName, nextValue }) => [fieldName, nextValue]),
    )
    if (masterRecordId !== undefined) master.update(masterRecordId, values)
    else
      inserted.set(
        idCard,
        master.insert({
          ...(takesName && name && { 姓名: name }),
          [MASTER_ID_FIELD]: idCard,
          ...values,
        }),
      )
  }
  return {
    insertedRows: inserted.size,
    updatedRows: diffs.length - inserted.size,
    affectedRows: diffs.length,
  }
}

function readMaster(db: Connection) {
  return readLookup(db, PERSONNEL_MASTER_WORKSHEET, MASTER_ID_FIELD)
}

function readLookup(db: Connection, name: string, keyField: string) {
  requireWorksheetColumn(getWorksheetByName(name), keyField)
  return readFieldTable(db, name)
}
