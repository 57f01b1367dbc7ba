/*
 * Works in one transaction: it counts the archive, opens an operation batch with those counts,
 * logs both tables under it and only then deletes, so the result describes what was there before.
 */
import type { HistoryClearResult } from '../../../shared/payroll/history/history.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import { insertOperationBatch, logTableSnapshot } from '../../worksheets/operations/index.ts'

/** Empties the archive of every unit, sealed months too; the operation log keeps all its rows. */
export function clearAllHistorySalaryArchive(): Promise<HistoryClearResult> {
  return transact((db) => {
    const counts = countArchive(db)
    const batchId = insertOperationBatch(db, {
      kind: 'history-salary.clear-all',
      targetType: 'history-salary',
      targetName: '全部月份',
      reason: '清空全部历史工资档案',
      meta: counts,
    })
    // Has to precede the deletes, because the snapshot is taken from rows that are still in the
    // tables.
    for (const tableName of ['history_salary_records', 'history_salary_periods'])
      logTableSnapshot(db, { batchId, tableName, action: 'clear' })
    db.run('DELETE FROM history_salary_records')
    db.run('DELETE FROM history_salary_periods')
    return counts
  })
}

function countArchive(db: Connection): HistoryClearResult {
  // An aggregate over an empty table still yields one row, so the destructuring holds for an empty
  // archive. The last count also takes in an unsealed month whose configurations carry the
  // schoolHireCloses key.
  const [counts] = db.all<HistoryClearResult>(`
    SELECT
      COUNT(*) AS deletedPeriods,
      (SELECT COUNT(*) FROM history_salary_records) AS deletedRows,
      COUNT(*) FILTER (
        WHERE (snapshot_source = 'local' AND sealed = 1)
          OR INSTR(field_configs_json, '"schoolHireCloses"')
      ) AS deletedSealedLocalPeriods
    FROM history_salary_periods`)
  return { ...counts }
}
