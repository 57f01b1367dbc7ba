/** The school-hired vouchers, alone and together with those of the regular run. */

import { isPositiveInteger } from '../../../shared/numbers.ts'
import { findReportSheet, type ReportSheet } from '../../../shared/payroll/outputs/report.ts'
import {
  mergeSchoolHireIntoRegularSheets,
  SCHOOL_HIRE_VOUCHER_NUMBER,
} from '../../../shared/payroll/outputs/school-hire-sheets.ts'
import { monthAfter, payrollPeriodKey, sixDigitMonth } from '../../../shared/periods.ts'
import type {
  CombinedVoucherRequest,
  SchoolHireOutputBundle,
} from '../../../shared/temp-payroll/outputs.ts'
import { buildSchoolHireReimbursementSheet } from '../../../shared/temp-payroll/salary-sheets.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { getDatabase } from '../../app/database/index.ts'
import { runBriefly, runExclusiveOperation } from '../../app/requests/index.ts'
import { getMonthlyPayrollRunReport } from '../../payroll/outputs/index.ts'
import { getMonthlyPayrollRunById } from '../../payroll/runs/index.ts'
import { buildWorkbook, cellValue, findSheet, readExternalWorkbook } from '../../workbooks/index.ts'
import { readTemporaryPayrollUnitContext } from '../ledger/index.ts'
import { findTemporaryPayrollOutput } from './list.ts'
import { isVoucherFileIntact } from './package.ts'
import { NUMBERING_VERSION, writeDataOutputFile } from './record.ts'

/**
 * Gathers what a merge needs from one stored output: the voucher is read back from its Excel file,
 * while the reimbursement sheet is built anew from the stored snapshot. Outputs that lack a full
 * voucher or carry an old numbering are refused first.
 */
export async function getTemporaryPayrollOutputBundle(
  outputId: number,
): Promise<SchoolHireOutputBundle> {
  if (!isPositiveInteger(outputId)) throw new Error('请选择有效的校聘报账记录')
  const { output, unitCode } = await runBriefly(() => findOutputOfUnit(outputId))
  // An unknown id and a disabled feature end here too, because the lookup then gives no output.
  if (output?.voucher.accounting !== true) throw new Error('本校聘记录尚未生成完整记账凭证')
  if (output.voucher.numberingVersion !== NUMBERING_VERSION)
    throw new Error('校聘凭证仍为旧编号，请重新生成后合并；原文件保留')
  if (!isVoucherFileIntact(output)) throw new Error('校聘记账凭证缺失或已变化，请核实后重新生成')
  const accounting = await readVoucherSheet(output.filePath)
  // Checked before and after reading, so that the rows returned come from the file as it was
  // recorded and not from one replaced halfway.
  if (!isVoucherFileIntact(output)) throw new Error('读取时校聘凭证文件发生变化')

  const { period, version } = output
  const snapshot = output.readSnapshot()
  // A snapshot without a reported month falls back to the month after the salary month: 2025-02 is
  // reported in 2025-03.
  const reportPeriod = snapshot.outputOptions?.reportPeriod ?? monthAfter(period)
  const reimbursement = buildSchoolHireReimbursementSheet(snapshot, reportPeriod, unitCode)
  return { outputId, period, reportPeriod, version, reimbursement, accounting }
}

export async function exportCombinedPayrollVoucher(request: CombinedVoucherRequest) {
  const { document, regularRunId, schoolHireOutputId } = request ?? {}
  // Either side may be left out, but not both. A null or 0 is not filtered away and fails the
  // check for positive integers, so the plain truth tests further down are enough.
  const ids = [regularRunId, schoolHireOutputId].filter((id) => id !== undefined)
  if (!['报销凭证', '凭证'].includes(document) || !ids.length || !ids.every(isPositiveInteger))
    throw new Error('组合报表参数无效')

  return runExclusiveOperation('导出组合报账凭证', async () => {
    const run = regularRunId ? await readRegularRun(regularRunId) : undefined
    const bundle = schoolHireOutputId
      ? await getTemporaryPayrollOutputBundle(schoolHireOutputId)
      : undefined
    // The months compared are those of reporting. Salaries of 2025-02 reported in 2025-03
    // therefore join the regular run of 2025-03.
    if (run && bundle && run.month !== bundle.reportPeriod)
      throw new Error('在职和校聘报账月份不一致，不能合并')
    // Without a regular run the merge starts from no sheets; without a bundle the regular sheets
    // are used alone.
    const sheet = findReportSheet(
      { sheets: mergeSchoolHireIntoRegularSheets(run?.sheets ?? [], bundle) },
      document,
    )
    if (!sheet?.rows.length) throw new Error('没有可导出的报表')
    const bytes = await buildWorkbook([{ name: document, rows: [sheet.columns, ...sheet.rows] }])
    // For March 2025 this gives 202503. The time in milliseconds at the end of the name tells
    // repeated exports apart.
    const month = sixDigitMonth(bundle?.reportPeriod ?? run?.month ?? '')
    return {
      filePath: writeDataOutputFile(`${month}_${document}_合并_${now().getTime()}.xlsx`, bytes),
    }
  })
}

async function findOutputOfUnit(id: number) {
  const db = await getDatabase()
  const { enabled, unitCode } = readTemporaryPayrollUnitContext(db)
  // A disabled feature is treated like an output that does not exist, while the unit code is
  // returned in either case.
  return { output: enabled ? findTemporaryPayrollOutput(db, id) : undefined, unitCode }
}

async function readVoucherSheet(filePath: string): Promise<ReportSheet> {
  const sheet = findSheet(await readExternalWorkbook(filePath, { cellDates: false }), '凭证')
  if (!sheet) throw new Error('校聘记账凭证缺少标准工作表')
  const columns = (sheet.rows[0] ?? []).map((header) => header ?? '')
  // The header was cut off, so data row 0 is row 1 of the sheet. Walking the columns gives every
  // row the header's length; numbers stay numbers and empty cells become empty texts.
  const rows = sheet.rows.slice(1).map((_, row) =>
    columns.map((_, column) => {
      const value = cellValue(sheet, row + 1, column)
      return typeof value === 'number' ? value : String(value ?? '')
    }),
  )
  // The merge counts on the fixed voucher number, so the third column must be the number column
  // and each row must carry that number. A sheet without rows is refused as well.
  if (
    columns[2] !== '凭证号' ||
    !rows.length ||
    rows.some((row) => String(row[2]) !== SCHOOL_HIRE_VOUCHER_NUMBER)
  )
    throw new Error('校聘凭证编号或结构不符，请重新生成')
  return { name: '凭证', columns, rows }
}

async function readRegularRun(id: number) {
  const run = getMonthlyPayrollRunById(id)
  if (!run) throw new Error('在职报账记录不存在')
  const report = await getMonthlyPayrollRunReport(id)
  // The unit is checked only where a report exists; without one the run brings its month and no
  // sheets.
  if (report) {
    const { unitName } = readTemporaryPayrollUnitContext(await getDatabase())
    const rows = findReportSheet(report, '报销凭证')?.rows ?? []
    // The unit's name is taken from the second column of the reimbursement sheet. An empty sheet
    // is refused too, since it cannot show whose run this is.
    if (!rows.length || rows.some(([, unit]) => toTrimmedText(unit) !== unitName.trim()))
      throw new Error('在职报表不属于当前单位，不能组合导出')
  }
  return { month: payrollPeriodKey(run), sheets: report?.sheets ?? [] }
}
