/*
 * Checks that the salary tables are empty and no payroll month is open, then prepares all
 * workbooks in a temporary folder before the database is touched. Only after that does it make a
 * backup, record the operation and import file by file. The imports do not share one transaction,
 * so a failure is undone by deleting what they brought in. The id of the operation links the
 * record made beforehand with the reason written after a failure.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { formatPeriodZh, type Period } from '../../shared/periods.ts'
import type {
  PortalSalaryExportFile,
  SalaryInitializationResult,
} from '../../shared/portal/salary-initialization.ts'
import { messageOf } from '../../shared/text.ts'
import type { ImportBatchResult } from '../../shared/worksheets/import.ts'
import { SALARY_WORKSHEET_NAMES } from '../../shared/worksheets/salary.ts'
import { type Connection, getDatabase, transact } from '../app/database/index.ts'
import { createBackup } from '../backup/index.ts'
import { getWorksheetByName, tableNameOf } from '../worksheets/definitions/index.ts'
import { refreshPersonnelStatusesIn } from '../worksheets/identity/index.ts'
import { importWorksheetQueued } from '../worksheets/import/index.ts'
import { insertOperationBatch } from '../worksheets/operations/index.ts'
import { type PreparedExport, prepareExport } from './exports.ts'

/** Fills the three empty salary tables from the portal's workbooks, or leaves them empty. */
export async function initializeSalaryTablesFromPortal(
  files: readonly PortalSalaryExportFile[],
): Promise<SalaryInitializationResult> {
  if (!Array.isArray(files) || !files.length)
    throw new Error('没有可用于初始化的一体化工资导出文件')
  const db = await getDatabase()
  assertSalaryTablesEmpty(db)
  assertNoOpenPayrollRun(db)

  const folder = await mkdtemp(path.join(tmpdir(), 'qinghe-integrated-salary-init-'))
  try {
    const prepared: PreparedExport[] = []
    for (const [index, file] of files.entries())
      prepared.push(await prepareExport(file, index + 1, folder))
    // The backup has to come before the first import, since it is the way back if undoing fails.
    // Its path goes into the record of the operation as well as into the result.
    const { filePath: backupPath } = await createBackup()
    const meta = { sourceFiles: files.length, backupPath }
    const operationId = await transact((db) => recordOperation(db, meta))
    const batches = await importAllOrNone(prepared, operationId)
    // Rows are counted by table, not by file: a workbook that fills two tables adds to both, and a
    // table without a batch reports 0.
    const worksheets = SALARY_WORKSHEET_NAMES.map((worksheetName) => ({
      worksheetName,
      importedRows: countRows(batches.filter((batch) => batch.worksheetName === worksheetName)),
    }))
    return { ...meta, clearedRows: 0, importedRows: countRows(batches), worksheets }
  } finally {
    // A folder that cannot be removed must neither turn a success into a failure nor hide the
    // error that is on its way out.
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

function countRows(batches: readonly ImportBatchResult[]): number {
  return batches.reduce((total, { rowCount }) => total + rowCount, 0)
}

function salaryTable(worksheetName: string): string {
  return tableNameOf(getWorksheetByName(worksheetName))
}

function listFilledSalaryTables(db: Connection) {
  try {
    return SALARY_WORKSHEET_NAMES.map((name) => ({
      name,
      rowCount: Number(db.get(`SELECT COUNT(*) AS total FROM ${salaryTable(name)}`)?.total),
    })).filter(({ rowCount }) => rowCount > 0)
  } catch (cause) {
    // If the tables cannot be read, nobody knows whether they are empty, so the run stops here
    // instead of assuming that they are.
    throw new Error('无法确认三张工资表是否为空，请关闭占用程序后重试', { cause })
  }
}

function assertSalaryTablesEmpty(db: Connection) {
  const filled = listFilledSalaryTables(db).map(({ name, rowCount }) => `${name} ${rowCount} 行`)
  if (filled.length)
    throw new Error(
      `本地工资数据已存在（${filled.join('、')}），不能重新初始化。日常更新请用导入或界面编辑；确需整体重置，请先在工资数据页面逐张清空这三张表，再执行初始化。`,
    )
}

function assertNoOpenPayrollRun(db: Connection) {
  // A month is open while `archived_at` is null or empty. Outdated runs do not count, and several
  // runs of one month are named once, the latest month first.
  const months = db.all<Period>(`
    SELECT DISTINCT year, month
    FROM monthly_payroll_runs
    WHERE COALESCE(archived_at, '') = '' AND is_outdated = 0
    ORDER BY year DESC, month DESC`)
  if (months.length)
    throw new Error(
      `存在未月结的工资报账记录（${months.map(formatPeriodZh).join('、')}），不能重新初始化工资数据`,
    )
}

/** The tables are empty, so the operation has no rows to keep for the recycle bin. */
function recordOperation(db: Connection, meta: object): number {
  // Preparing the files and making the backup take time in which rows may have been added. This
  // second look shares a transaction with the record, so a refusal leaves no record.
  if (listFilledSalaryTables(db).length)
    throw new Error('初始化准备期间工资数据已变化，已停止；请重新核对三张表')
  return insertOperationBatch(db, {
    kind: 'integrated-salary.initialize',
    targetType: 'integrated-salary',
    targetName: SALARY_WORKSHEET_NAMES.join('、'),
    reason: '从一体化初始化工资数据三表',
    meta,
  })
}

async function importAllOrNone(prepared: readonly PreparedExport[], operationId: number) {
  const batches: ImportBatchResult[] = []
  try {
    for (const { filePath, worksheetId } of prepared) {
      const main = await importWorksheetQueued(filePath, worksheetId, {
        integratedAutoConfirm: true,
      })
      // A workbook may fill further tables through routed batches. They must be collected too, or
      // both the totals and the undoing would miss them.
      batches.push(main, ...(main.routedBatches ?? []))
    }
    return batches
  } catch (error) {
    // Undoing is a single transaction. When it succeeds, the caller gets the error of the import;
    // when it fails, an error that points to the backup takes its place.
    await transact((db) => undoImports(db, batches, operationId, messageOf(error))).catch(
      (cause) => {
        throw new Error(`初始化失败且自动还原失败，请使用备份恢复：${messageOf(cause)}`, { cause })
      },
    )
    throw error
  }
}

function undoImports(
  db: Connection,
  batches: readonly ImportBatchResult[],
  operationId: number,
  failure: string,
) {
  // Whole tables may be cleared because they were empty when the operation was recorded. This also
  // catches rows of the import that threw, whose batches never reached the list.
  for (const name of SALARY_WORKSHEET_NAMES) db.run(`DELETE FROM ${salaryTable(name)}`)
  // The batch itself is kept and marked, so the history still shows the attempt.
  for (const { id } of batches) {
    db.run('DELETE FROM import_batch_rows WHERE batch_id = ?', [id])
    db.run('DELETE FROM import_logs WHERE batch_id = ?', [id])
    db.run(`UPDATE import_batches SET status = 'rolled-back', message = ? WHERE id = ?`, [
      '初始化失败，已自动还原原工资数据',
      id,
    ])
  }
  db.run('UPDATE operation_batches SET reason = ? WHERE id = ?', [
    `从一体化初始化工资数据失败，已自动还原：${failure}`,
    operationId,
  ])
  // Comes after the deletions and in the same transaction, so that it works on the emptied tables.
  refreshPersonnelStatusesIn(db)
}
