/*
 * Runs a pivot query and writes its result to an .xlsx file of the user's choice. The query comes
 * before the dialog, so a configuration that cannot run fails before the user is asked for a file
 * name.
 */
import { type PivotConfig, pivotOutputNames } from '../../shared/reports/pivot.ts'
import type { ReportExportResult } from '../../shared/reports/statistics.ts'
import { getDatabase } from '../app/database/index.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { writeSheetRowsXlsx } from '../workbooks/index.ts'
import { runPivotQuery } from './pivot-query.ts'

/** Answers nothing when the user chooses no file. */
export async function exportPivotResult(
  config: PivotConfig,
  defaultName: string,
): Promise<ReportExportResult | undefined> {
  const result = runPivotQuery(await getDatabase(), config)
  const filePath = await shell().showSaveDialog({
    title: '导出透视结果',
    defaultPath: defaultName,
    filters: [{ name: 'Excel', extensions: ['xlsx'] }],
  })
  if (!filePath) return
  const names = pivotOutputNames(result)
  // The same names head the columns and pick the cells of each record, which keeps both in one
  // order. The title and header rows are not part of rowCount.
  await writeSheetRowsXlsx(guardDevIsolatedPath(filePath), '透视结果', [
    [config.name || '透视结果'],
    names,
    ...result.rows.map((record) => names.map((name) => record[name])),
  ])
  return { filePath, rowCount: result.totalRows }
}
