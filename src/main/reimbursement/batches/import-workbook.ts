import path from 'node:path'
import {
  BATCH_IMPORT_COLUMNS,
  type ReimbursementBatchReport,
} from '../../../shared/reimbursement/batches.ts'
import { now } from '../../app/clock.ts'
import { isFile } from '../../app/files.ts'
import {
  dataOutputFilePath,
  ensureDataOutputDir,
  isInsideOrEqual,
} from '../../app/instance/index.ts'
import { saveWorkbook } from '../../workbooks/index.ts'
import { assertPathInAllowedRoots } from '../files.ts'

const THIN = { style: 'thin' } as const

/** The workbook that the portal's direct payment reads; answers the path of the new file. */
export async function writeBatchImportWorkbook(report: ReimbursementBatchReport): Promise<string> {
  const { default: excel } = await import('exceljs')
  const workbook = new excel.Workbook()
  Object.assign(workbook, { creator: '青禾工资报账系统', created: now(), modified: now() })
  const sheet = workbook.addWorksheet('导入用', { views: [{ state: 'frozen', ySplit: 1 }] })
  sheet.columns = BATCH_IMPORT_COLUMNS.map((header) => ({
    header,
    key: header,
    width: Math.max(14, header.length + 4),
  }))
  sheet.addRows(report.importRows)
  sheet.getColumn('*金额').numFmt = '#,##0.00'
  sheet.eachRow((row) =>
    row.eachCell({ includeEmpty: true }, (cell) => {
      cell.border = { top: THIN, left: THIN, bottom: THIN, right: THIN }
      cell.alignment = { vertical: 'middle', wrapText: true }
    }),
  )
  sheet.getRow(1).eachCell((cell) => {
    cell.font = { bold: true }
    cell.fill = { type: 'pattern', pattern: 'solid', fgColor: { argb: 'FFEAF2FF' } }
  })
  const bytes = Buffer.from(await workbook.xlsx.writeBuffer())

  // Only now, so that no other preparation can take the name meanwhile.
  const filePath = dataOutputFilePath(`报账导入_${report.batchNo}.xlsx`)
  saveWorkbook(filePath, bytes)
  return filePath
}

/** A restored database may name another installation's file, or no workbook at all. */
export function isBatchImportWorkbook(file: string): boolean {
  return isFile(file) && isInsideOrEqual(file, ensureDataOutputDir()) && /\.xlsx$/i.test(file)
}

/** For the path that a page hands back: the file is later opened with the system. */
export function assertBatchImportPath(importPath: string): string {
  const file = assertPathInAllowedRoots(importPath, [ensureDataOutputDir()], '报账导入表')
  if (path.extname(file).toLowerCase() !== '.xlsx')
    throw new Error('报账导入表必须是 .xlsx 文件，请重新生成报账表')
  return file
}
