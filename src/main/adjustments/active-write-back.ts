import {
  type ActiveSalaryFieldChange,
  groupChangesByRow,
} from '../../shared/adjustments/active-changes.ts'
import { now } from '../app/clock.ts'
import { type Connection, transact, updateRow } from '../app/database/index.ts'
import { getWorksheetByName } from '../worksheets/definitions/index.ts'
import {
  outdateRunsForTouchedSalaryRows,
  recomputeSalaryTotalsForUpdate,
} from '../worksheets/salary/index.ts'

/** All three run inside the write's transaction; what one of them throws undoes it. */
interface WriteBackSteps {
  /** Refuses when anything has changed that the review rested on. */
  validate(db: Connection): void
  afterWrite?(db: Connection): void
  finalCheck(): void
}

/** Writes reviewed deductions into 在职工资, with the totals of their rows. */
export function writeBackActiveSalaryChanges(
  changes: readonly ActiveSalaryFieldChange[],
  { validate, afterWrite, finalCheck }: WriteBackSteps,
): Promise<void> {
  const writes = groupChangesByRow(changes)
  return transact((db) => {
    validate(db)
    const worksheet = getWorksheetByName('在职工资')
    const updatedAt = now().toISOString()
    for (const [rowId, { values }] of writes) {
      recomputeSalaryTotalsForUpdate(db, worksheet, rowId, values)
      updateRow(db, worksheet.name, rowId, { ...values, md_updated_at: updatedAt })
    }
    outdateRunsForTouchedSalaryRows(db, worksheet, 'id IN (SELECT value FROM json_each(?))', [
      JSON.stringify([...writes.keys()]),
    ])
    afterWrite?.(db)
    finalCheck()
  })
}
