import { localTimestamp } from '../../shared/dates.ts'
import type { DictionaryExport, DictionaryTable } from '../../shared/reimbursement/tables.ts'
import { now } from '../app/clock.ts'
import { getDatabase } from '../app/database/index.ts'
import { shell } from '../app/environment.ts'
import { dataOutputFilePath, ensureDataOutputDir } from '../app/instance/index.ts'
import { buildSheetRowsXlsx, saveWorkbook } from '../workbooks/index.ts'
import { assertPathInAllowedRoots, openWithSystem } from './files.ts'

interface DictionaryLayout {
  label: string
  sql: string
  columns: [header: string, column: string, width: number][]
}

/** The import wizard knows every one of these headers, so an export can be read in again as it is. */
const DICTIONARY_EXPORTS: Record<DictionaryTable, DictionaryLayout> = {
  bank_account: {
    label: '银行账号',
    sql: `
      SELECT *
      FROM bank_account
      ORDER BY payee_name, payee_bank, payee_account`,
    columns: [
      ['收款人', 'payee_name', 28],
      ['开户行', 'payee_bank', 36],
      ['账号', 'payee_account', 28],
      ['来源', 'source', 12],
    ],
  },
  account_subject: {
    label: '记账科目',
    sql: `
      SELECT *, iif(is_common = 1, '是', '否') AS common
      FROM account_subject
      ORDER BY is_common DESC, sort_order, name`,
    columns: [
      ['序号', 'sort_order', 10],
      ['科目名称', 'name', 24],
      ['常用', 'common', 10],
      ['部门经济分类编码', 'dept_eco_class', 22],
      ['预算项目', 'budget_project', 22],
      ['政府经济分类编码', 'gov_eco_class', 22],
      ['指标来源', 'indicator_source', 18],
      ['默认摘要', 'default_summary', 28],
    ],
  },
}

export async function exportDictionary(table: DictionaryTable): Promise<DictionaryExport> {
  if (!Object.hasOwn(DICTIONARY_EXPORTS, table)) throw new Error(`不支持导出的基础资料：${table}`)
  const { label, sql, columns } = DICTIONARY_EXPORTS[table]
  const rows = (await getDatabase()).all(sql)
  const bytes = await buildSheetRowsXlsx(
    label,
    [
      columns.map(([header]) => header),
      ...rows.map((row) => columns.map(([, column]) => row[column])),
    ],
    columns.map(([, , width]) => width),
  )

  const stamp = localTimestamp(now(), '_')
  const filePath = dataOutputFilePath(`${label}_${stamp}.xlsx`)
  saveWorkbook(filePath, bytes)
  return { filePath, count: rows.length }
}

export function openExportedFile(filePath: string): Promise<void> {
  const roots = [ensureDataOutputDir(), shell().folders.downloads]
  return openWithSystem(assertPathInAllowedRoots(filePath, roots, '导出文件'))
}
