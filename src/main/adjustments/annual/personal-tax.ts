/*
 * Produces the tax import workbook from the active salary table: the chosen income fields and the
 * deductions are gathered into rows, written into the given or the built-in template, and totalled
 * for the answer. It changes no salary data and keeps no session, so each call loads the table
 * anew.
 */
import { BuiltinTemplateFiles } from '../../../shared/adjustments/annual/declarations.ts'
import { collectPersonalTaxIncomeRows } from '../../../shared/adjustments/annual/people.ts'
import type {
  PersonalTaxImportRequest,
  PersonalTaxImportResult,
  PersonalTaxIncomeRow,
} from '../../../shared/adjustments/annual/types.ts'
import { distinct } from '../../../shared/lists.ts'
import { sumMoney } from '../../../shared/money.ts'
import { getDatabase } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { loadSalaryTable } from '../../payroll/tables/index.ts'
import { writeVerifiedOutputFiles } from '../reviewed-files.ts'
import {
  adjustmentMinuteStamp,
  resolveBuiltinTemplatePath,
  unitOutputPath,
  writePersonalTaxImportWorkbook,
} from './templates.ts'

export async function generatePersonalTaxImportFile(
  request: PersonalTaxImportRequest,
): Promise<PersonalTaxImportResult> {
  if (!Array.isArray(request?.incomeFields) || !request.incomeFields.length)
    throw new Error('请至少选择一个计入本期收入的工资字段')
  const { unitFullName } = readUnitSettings(await getDatabase())
  const { worksheet, rows: activeRows } = loadSalaryTable('在职工资')
  const table = { activeRows, activeFields: worksheet.fields.map(({ name }) => name) }
  // Repeated fields are dropped first, so that one named twice in the request cannot count twice
  // in the income.
  const rows = collectPersonalTaxIncomeRows(table, distinct(request.incomeFields))
  if (!rows.length) throw new Error('在职工资没有可导出的人员')

  const template =
    request.templateWorkbookPath || resolveBuiltinTemplatePath(BuiltinTemplateFiles.personalTax)
  const filePath = unitOutputPath(unitFullName, `个税导入_${adjustmentMinuteStamp()}.xls`)
  await writeVerifiedOutputFiles({
    [filePath]: (draft) => writePersonalTaxImportWorkbook(draft, template, rows),
  })
  // Adds up the same rows that went into the file, so totals and file agree. The type leaves out
  // identity number and name, which cannot be summed.
  const totalOf = (amount: Exclude<keyof PersonalTaxIncomeRow, 'idCard' | 'name'>) =>
    sumMoney(rows.map((row) => row[amount]))
  return {
    ok: true,
    filePath,
    rowCount: rows.length,
    incomeTotal: totalOf('income'),
    pensionTotal: totalOf('pension'),
    medicalTotal: totalOf('medical'),
    unemploymentTotal: totalOf('unemployment'),
    housingTotal: totalOf('housing'),
    annuityTotal: totalOf('annuity'),
  }
}
