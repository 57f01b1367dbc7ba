import path from 'node:path'
import { distinct } from '../../../shared/lists.ts'
import type { MonthlyPayrollInput } from '../../../shared/payroll/month/input.ts'
import type { ParsedSalaryWorkbook } from '../../../shared/payroll/sources/sources.ts'
import type { Period } from '../../../shared/periods.ts'
import {
  getWorksheetLocalColumns,
  requireWorksheetColumn,
  type WorksheetDefinition,
} from '../../../shared/worksheets/worksheets.ts'
import { now } from '../../app/clock.ts'
import {
  type Connection,
  getDatabase,
  insertRow,
  quoteIdentifier,
  transact,
} from '../../app/database/index.ts'
import { writeLog } from '../../app/log/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { getWorksheetByName, tableNameOf } from '../../worksheets/definitions/index.ts'
import { insertOperationBatch, logTableSnapshot } from '../../worksheets/operations/index.ts'
import { type DetailRecord, readDeclarationDetails, readTaxDetails } from './detail-rows.ts'
import { periodOfInput } from './periods.ts'

type Unit = { 单位编码: string; 单位名称: string }

interface DetailImport {
  filePath: string
  records: DetailRecord[]
  /** The fields that tell period and unit: the stored rows that agree with a record in them go. */
  replacedBy: string[]
  /** In the words of the recycle bin. */
  scope: '同期间' | '同年月'
  meta: object
}

/** Keeps the month's files row by row. A failure reaches only the log: payroll must go on. */
export async function importMonthlyDetailTables(
  input: MonthlyPayrollInput,
  salary?: ParsedSalaryWorkbook,
) {
  const { socialSecurityWorkbookPath, taxWorkbookPath, salaryWorkbookPath } = input
  const { unitImportCode, unitFullName } = readUnitSettings(await getDatabase())
  const unit = { 单位编码: unitImportCode.trim(), 单位名称: unitFullName.trim() }
  if (socialSecurityWorkbookPath)
    await importDetails('社保明细', () => declarationImport(socialSecurityWorkbookPath))
  if (taxWorkbookPath) await importDetails('个税明细', () => taxImport(taxWorkbookPath, unit))
  if (salaryWorkbookPath && salary)
    await importDetails('公积金明细', async () =>
      housingFundImport(salaryWorkbookPath, salary, periodOfInput(input), unit),
    )
}

async function declarationImport(filePath: string): Promise<DetailImport> {
  const records = await readDeclarationDetails(filePath)
  return {
    filePath,
    records,
    replacedBy: ['费款所属期起', '单位编号'],
    scope: '同期间',
    meta: {
      periods: distinctValues(records, '费款所属期起'),
      units: distinctValues(records, '单位编号'),
    },
  }
}

async function taxImport(filePath: string, unit: Unit): Promise<DetailImport> {
  const records = await readTaxDetails(filePath)
  return {
    filePath,
    records: records.map((record) => ({ ...record, ...unit })),
    replacedBy: ['税款所属期起', '单位编码'],
    scope: '同期间',
    meta: { periods: distinctValues(records, '税款所属期起'), unitCode: unit.单位编码 },
  }
}

function housingFundImport(
  filePath: string,
  { activePeople }: ParsedSalaryWorkbook,
  { year, month }: Period,
  unit: Unit,
): DetailImport {
  return {
    filePath,
    records: activePeople.map(({ idCard, name, values }) => ({
      ...unit,
      年: year,
      月: month,
      证件号码: idCard,
      姓名: name,
      个人金额: values.公积金,
      单位金额: values.公积金,
    })),
    replacedBy: ['年', '月', '单位编码'],
    scope: '同年月',
    meta: { year, month, unitCode: unit.单位编码 },
  }
}

async function importDetails(worksheetName: string, read: () => Promise<DetailImport>) {
  try {
    const details = await read()
    if (!details.records.length) return
    await transact((db) => {
      const worksheet = getWorksheetByName(worksheetName)
      deleteReplacedRows(db, worksheet, details)
      insertRecords(db, worksheet, details)
    })
  } catch (error) {
    writeLog('warn', 'monthly-payroll', `${worksheetName}入库失败：`, error)
  }
}

function deleteReplacedRows(
  db: Connection,
  worksheet: WorksheetDefinition,
  { filePath, records, replacedBy, scope, meta }: DetailImport,
) {
  const { name } = worksheet
  const batchId = insertOperationBatch(db, {
    kind: 'monthly-payroll.detail-replace',
    targetType: 'worksheet',
    targetName: name,
    reason: `导入${name}前替换${scope}同单位旧明细`,
    meta: { sourceFile: path.basename(filePath), ...meta },
  })
  const whereSql = replacedBy
    .map((field) => `${quoteIdentifier(requireWorksheetColumn(worksheet, field).columnName)} = ?`)
    .join(' AND ')
  const target = { batchId, tableName: name, worksheetName: name, action: 'delete' } as const
  for (const params of replacedKeys(records, replacedBy)) {
    logTableSnapshot(db, { ...target, whereSql, params })
    db.run(`DELETE FROM ${tableNameOf(worksheet)} WHERE ${whereSql}`, params)
  }
}

/** A row of a file that leaves its period or unit open replaces nothing; our own code may be empty. */
function replacedKeys(records: readonly DetailRecord[], fields: readonly string[]) {
  const keys = records
    .filter((record) => fields.every((field) => record[field] !== '' || field === '单位编码'))
    .map((record) => fields.map((field) => record[field]))
  return new Map(keys.map((key) => [JSON.stringify(key), key])).values()
}

function insertRecords(
  db: Connection,
  worksheet: WorksheetDefinition,
  { filePath, records }: DetailImport,
) {
  const time = now().toISOString()
  const origin = { 来源文件: path.basename(filePath), 导入时间: time }
  const columns = getWorksheetLocalColumns(worksheet)
  for (const field of Object.keys({ ...records[0], ...origin }))
    requireWorksheetColumn(worksheet, field)
  for (const record of records) {
    const values: DetailRecord = { ...record, ...origin }
    insertRow(db, worksheet.name, {
      ...Object.fromEntries(
        columns.map(({ name, columnName }) => [columnName, values[name] ?? '']),
      ),
      md_created_at: time,
      md_updated_at: time,
    })
  }
}

function distinctValues(records: readonly DetailRecord[], field: string) {
  return distinct(records.map((record) => record[field])).filter(Boolean)
}
