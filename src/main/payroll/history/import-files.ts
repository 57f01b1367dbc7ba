/*
 * Turns chosen workbooks into archived months. Each file is recognised as one salary worksheet and
 * its headers are brought to the field names; the rows of all files are then regrouped by month,
 * so that a month is written once with everything selected for it. Files that can't be read and
 * rows without a month become warnings, while a sealed month stops the import before the first
 * write. After each save the month's old and new records are compared, to tell the user which
 * people or batches were displaced.
 */
import type { UnitSettings } from '../../../shared/app/settings.ts'
import { normalizeCodeKey } from '../../../shared/identity.ts'
import {
  countUnnamedRecords,
  type HistoryFieldConfig,
  type HistorySalaryRecord,
  type HistorySalaryRecordInput,
  type HistorySyncResult,
  historyUnitKey,
} from '../../../shared/payroll/history/history.ts'
import { historySalaryTableOfCategory } from '../../../shared/payroll/history/history-categories.ts'
import { formatPeriodZh, type Period, payrollPeriodKey } from '../../../shared/periods.ts'
import { messageOf, normalizeHeaderText } from '../../../shared/text.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { shell } from '../../app/environment.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import {
  detectImportWorksheet,
  readWorksheetRowsFromWorkbookFile,
} from '../../worksheets/import/index.ts'
import { assertHistoryPeriodsWritable, listHistoryPeriodRows } from './periods.ts'
import { listHistorySalaryRecordsForPeriod } from './records.ts'
import { savePeriod } from './save.ts'
import { historyRecordOfRow, periodOfRow, worksheetFieldConfig } from './worksheet-rows.ts'

interface ExportFile {
  config: HistoryFieldConfig
  rows: Record<string, unknown>[]
}

interface ImportedMonth {
  period: Period
  /**
   * May come from several files, as long as they fall in this month.
   */
  records: HistorySalaryRecordInput[]
  /** By their salary type ids. */
  configs: Map<string, HistoryFieldConfig>
}

/** Fills past months in from salary workbooks that the portal has exported. */
export async function importHistorySalaryExportFiles(): Promise<HistorySyncResult> {
  const { files, warnings } = await readExportFiles(await chooseExportFiles())
  const db = await getDatabase()
  const unit = readUnitSettings(db)
  const unitKey = historyUnitKey(unit.unitImportCode, unit.unitFullName)
  // Counted before the first save, so it covers the unit's months already stored, whether or not
  // this import touches them.
  const existingPeriods = listHistoryPeriodRows(db).length
  const { months, undatedRows } = groupByMonth(files, unit)
  // With nothing to import, the first file's problem becomes the error itself, as there is no
  // result to carry the warning.
  if (!months.length) throw new Error(warnings[0] ?? '所选文件中没有可导入的历史工资明细')
  if (undatedRows)
    warnings.push(
      `有 ${undatedRows} 行缺少有效的业务年度或月份，没有导入。请在文件中补齐后重新导入`,
    )

  const periods = months.map(({ period }) => period)
  // Checks the whole list before the first write. Each month is saved in its own transaction, so a
  // sealed month met halfway would leave the earlier ones stored.
  assertHistoryPeriodsWritable(db, unitKey, periods, 'integrated')
  for (const month of months)
    warnings.push(...(await transact((db) => saveMonth(db, unitKey, month))))

  // Unnamed records are handed over for saving and therefore count in both syncedRows and
  // invalidRows; undated rows count in invalidRows alone.
  const records = months.flatMap((month) => month.records)
  return {
    availablePeriods: periods.length,
    existingPeriods,
    syncedPeriods: periods,
    syncedRows: records.length,
    invalidRows: undatedRows + countUnnamedRecords(records),
    warnings,
  }
}

/** Answers a warning for each category whose people, or a whole batch of it, have had to give way. */
function saveMonth(db: Connection, unitKey: string, { period, records, configs }: ImportedMonth) {
  // Has to be read before the save, which may delete the very rows that the warning is about.
  const before = listHistorySalaryRecordsForPeriod(db, period)
  savePeriod(db, unitKey, period, records, [...configs.values()], 'integrated', false, {
    replaceSalaryTypeIds: [...configs.keys()],
  })
  const after = listHistorySalaryRecordsForPeriod(db, period)
  // The retired and the survivors may share one category, but come in two exports.
  const held = new Set(after.map(({ idCard }) => idCard))
  // Goes through the old categories, since one that is new in this import has nothing to lose.
  return [...Map.groupBy(before, ({ salaryCategory }) => salaryCategory)].flatMap(
    ([category, rows]) => {
      const lost = batchesLost(rows, after).map(
        ([batchCode, { length }]) => `工资批次 ${batchCode}（${length} 条记录）不在所选文件中`,
      )
      // Catches a change of people that the batch codes don't show: if the retired and the
      // survivors both come as batch 001, no batch is missing, yet none of the old identity
      // numbers is left. One remaining person, in whatever category, is enough to suppress this.
      if (!lost.length && !rows.some(({ idCard }) => held.has(idCard)))
        lost.push(` ${rows.length} 条记录是另一批人员`)
      return lost.map(
        (what) =>
          `${formatPeriodZh(period)}“${category}”原有的${what}，已被本次导入替换。如两批都要保留，请把同一类别的文件一起选中后重新导入`,
      )
    },
  )
}

/** The portal exports one file for each batch. `rows` are those that one category had. */
function batchesLost(rows: readonly HistorySalaryRecord[], after: readonly HistorySalaryRecord[]) {
  // Groups from Map.groupBy have at least one row, so the first one exists and speaks for the
  // whole category.
  const [{ salaryCategory }] = rows
  const people = new Set(rows.map(({ idCard }) => idCard))
  const table = historySalaryTableOfCategory(salaryCategory)
  // Categories of the same salary table are compared as one, so a batch isn't reported as lost
  // just because its category is now worded differently. A category that maps to no table is
  // followed through its people instead.
  const ofCategory = after.filter((row) =>
    table ? historySalaryTableOfCategory(row.salaryCategory) === table : people.has(row.idCard),
  )
  const held = new Set(ofCategory.map(batchCodeOf))
  return [...Map.groupBy(rows, batchCodeOf)].filter(([batchCode]) => !held.has(batchCode))
}

/** The first batch is 1, 001 or goes without a code. */
function batchCodeOf({ batchId }: HistorySalaryRecord): string {
  // An empty code becomes 1, and padding turns 1 into 001, while 002 remains a batch of its own.
  // Longer codes aren't shortened.
  return (normalizeCodeKey(batchId) || '1').padStart(3, '0')
}

async function chooseExportFiles(): Promise<string[]> {
  const paths = await shell().showOpenDialog({
    title: '选择一体化导出的历史工资文件',
    filters: [{ name: 'Excel 文件', extensions: ['xlsx', 'xls', 'xlsm'] }],
    chooses: 'files',
  })
  // Ends the import before any file is read or the database is opened.
  if (!paths.length) throw new Error('未选择历史工资文件')
  return paths
}

async function readExportFiles(paths: readonly string[]) {
  const files: ExportFile[] = []
  const warnings: string[] = []
  // One unreadable file doesn't stop the others; its message is kept with its path.
  for (const path of paths) {
    try {
      files.push(await readExportFile(path))
    } catch (error) {
      warnings.push(`${path}：${messageOf(error)}`)
    }
  }
  return { files, warnings }
}

async function readExportFile(path: string): Promise<ExportFile> {
  const { worksheet } = await detectImportWorksheet(path)
  if (!worksheet || !isSalaryWorksheetName(worksheet.name))
    throw new Error('未识别为在职工资、退休工资或其他工资，已跳过')
  // The id depends on the worksheet alone, so two files of the same worksheet share a salary type,
  // and a later import of that worksheet replaces it.
  const config = worksheetFieldConfig(worksheet, `file-${worksheet.name}`)
  const rows = await readWorksheetRowsFromWorkbookFile(path, worksheet, {
    allowUnknownHeaders: true,
  })
  return { config, rows: underFieldNames(rows, config) }
}

/** A header that differs from its field only in blanks or brackets must not lose its amounts. */
function underFieldNames(rows: ExportFile['rows'], { columns }: HistoryFieldConfig) {
  // Both sides go through the same normalisation before they are compared. A header that matches
  // no field keeps its own name, so its cell isn't dropped.
  const fields = new Map(columns.map(({ name }) => [normalizeHeaderText(name), name]))
  const fieldOf = (header: string) => fields.get(normalizeHeaderText(header)) ?? header
  return rows.map((row) =>
    Object.fromEntries(Object.entries(row).map(([header, cell]) => [fieldOf(header), cell])),
  )
}

/**
 * Several files may feed one month. Saving them one after the other instead would let the second
 * file replace the first wherever they share a category.
 */
function groupByMonth(files: readonly ExportFile[], unit: UnitSettings) {
  const months = new Map<string, ImportedMonth>()
  let undatedRows = 0
  for (const { config, rows } of files)
    for (const row of rows) {
      const period = periodOfRow(row)
      if (!period) {
        undatedRows += 1
        continue
      }
      const key = payrollPeriodKey(period)
      const month: ImportedMonth = months.get(key) ?? { period, records: [], configs: new Map() }
      month.records.push(historyRecordOfRow(row, period, config, unit))
      // Set again for each row, but keyed by type id, so each worksheet leaves one configuration
      // in a month.
      month.configs.set(config.salaryTypeId, config)
      months.set(key, month)
    }
  // Months come in the order in which their first rows were met, not by date.
  return { months: [...months.values()], undatedRows }
}
