import type { WipeAllResult } from '../../shared/wipe/wipe.ts'
import { LOOKUP_WORKSHEET_NAMES } from '../../shared/worksheets/lookups.ts'
import { type Connection, quoteIdentifier, tableNamesOf } from '../app/database/index.ts'
import { loadWorksheetDefinitions } from '../worksheets/definitions/index.ts'
import { insertOperationBatch, logTableSnapshot } from '../worksheets/operations/index.ts'

type LabelledTable = readonly [table: string, label: string]

const PAYROLL_TABLES: readonly LabelledTable[] = [
  ['monthly_payroll_runs', '工资报账记录'],
  ['monthly_payroll_source_versions', '工资报账源文件版本'],
  ['exchange_packages', '工资报账摆渡包记录'],
]

/** Not every installation has all of these. */
const REIMBURSEMENT_TABLES: readonly LabelledTable[] = [
  ['invoice', '报账发票登记'],
  ['payment_voucher', '支付凭证'],
  ['voucher_detail', '凭证明细'],
  ['comparison', '支付凭证对账'],
  ['integration', '报账一体化记录'],
  ['balance', '报账余额表'],
  ['bank_account', '银行账号'],
  ['reimbursement_source_item', '差旅报账明细'],
  ['reimbursement_batch', '报账批次'],
  ['pending_files', '待处理发票文件'],
  ['ocr_result_cache', '发票识别缓存'],
  ['ocr_quota_log', 'OCR 配额日志'],
  ['mobile_invoice_captures', '手机扫码发票暂存'],
  ['integrated_direct_payment_entry', '一体化直接支付录入'],
  ['integrated_direct_payment_notice', '一体化入账通知书'],
  ['invoice_attachments', '手机扫码附件'],
  ['invoice_captures', '手机扫码服务记录'],
  ['sync_events', '手机同步事件'],
]

/** Emptied without snapshots. */
const BOOKKEEPING_TABLES = [
  'import_batch_rows',
  'import_batches',
  'import_logs',
  'workflow_runs',
  'personnel_status_index',
]

/** Empties the main business data as one batch, which the recycle bin can bring back. */
export function wipeAllBusinessData(db: Connection): WipeAllResult {
  const batchId = insertOperationBatch(db, {
    kind: 'system.wipe-all',
    targetType: 'system',
    targetName: 'all-worksheet-data',
    reason: '手动一键清空所有业务数据',
  })
  const tables = businessTables(db)
  let rows = 0
  // All are kept before any is emptied: a deletion may take rows of another table with it.
  for (const [tableName, worksheetName] of tables)
    rows += logTableSnapshot(db, { batchId, tableName, worksheetName, action: 'wipe' })
  for (const table of [...tables.map(([name]) => name), ...BOOKKEEPING_TABLES])
    db.run(`DELETE FROM ${quoteIdentifier(table)}`)
  return { tables: tables.length, rows }
}

function businessTables(db: Connection): LabelledTable[] {
  const worksheets = loadWorksheetDefinitions()
    .filter(({ name }) => !LOOKUP_WORKSHEET_NAMES.includes(name))
    .map(({ name }): LabelledTable => [name, name])
  const existing = new Set(tableNamesOf(db))
  return [
    ...worksheets,
    ...PAYROLL_TABLES,
    ...REIMBURSEMENT_TABLES.filter(([table]) => existing.has(table)),
  ]
}
