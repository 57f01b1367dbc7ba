/** Stores the portal's direct-payment lists: what came is active, all else stays as stale. */

import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { localTimestamp } from '../../../shared/dates.ts'
import type {
  DirectPaymentSyncPayload,
  DirectPaymentSyncResult,
  PortalExportFile,
} from '../../../shared/reimbursement/direct-payments.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { withoutReservedSigns, withSingleBlanks } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import { type Connection, quoteIdentifier, type Row, transact } from '../../app/database/index.ts'
import { replaceFile } from '../../app/files.ts'
import { getDataRootDir } from '../../app/instance/index.ts'
import { assertBufferWithinImportLimit } from '../../workbooks/index.ts'
import { portalRecordOf } from './portal-record.ts'
import { mapDirectPaymentEntry, mapDirectPaymentNotice } from './rows.ts'
import { readPortalSpreadsheetXml } from './spreadsheet-xml.ts'

const ENTRIES = {
  table: 'integrated_direct_payment_entry',
  title: '直接支付录入',
  portalPage: '一体化系统-直接支付录入',
  mapRecord: mapDirectPaymentEntry,
}
const NOTICES: PortalList = {
  table: 'integrated_direct_payment_notice',
  title: '入账通知书待登记',
  portalPage: '一体化系统-直接支付入账通知书登记待登记',
  mapRecord: mapDirectPaymentNotice,
}
type PortalList = typeof ENTRIES

interface Source {
  records: unknown[]
  name: string
  savedPath?: string
}

export async function saveDirectPaymentSync(
  payload?: DirectPaymentSyncPayload,
): Promise<DirectPaymentSyncResult> {
  const time = now()
  const syncedAt = time.toISOString()
  const batchId = textOf(payload?.batchId) || `portal-sync-${localTimestamp(time, '-')}`
  const entries = await receive(ENTRIES, batchId, payload?.entryFile, payload?.entryRows)
  const notices = await receive(NOTICES, batchId, payload?.noticeFile, payload?.noticeRows)

  return transact((db) => ({
    batchId,
    entryCount: entries.records.length,
    noticeCount: notices.records.length,
    entryStaleCount: storeList(db, ENTRIES, entries, batchId, syncedAt),
    noticeStaleCount: storeList(db, NOTICES, notices, batchId, syncedAt),
    syncedAt,
    ...(entries.savedPath && { entrySourceFilePath: entries.savedPath }),
    ...(notices.savedPath && { noticeSourceFilePath: notices.savedPath }),
  }))
}

async function receive(
  { title, portalPage }: PortalList,
  batchId: string,
  file: PortalExportFile | undefined,
  records: unknown,
): Promise<Source> {
  if (!file) return { records: Array.isArray(records) ? records : [], name: portalPage }
  const fileName = textOf(file.fileName)
  const base64 = textOf(file.base64)
  if (!base64) throw new Error(`导出文件 ${fileName} 内容为空`)
  const bytes = Buffer.from(base64.slice(base64.indexOf(',') + 1), 'base64')
  assertBufferWithinImportLimit(bytes, fileName || '一体化 XML 文件')

  const folder = path.join(getDataRootDir(), '一体化采集', '直接支付导出')
  const savedPath = path.join(folder, `${title}_${safeName(batchId)}_${safeName(fileName)}`)
  mkdirSync(folder, { recursive: true })
  replaceFile(savedPath, bytes)
  return {
    records: await readPortalSpreadsheetXml(bytes, fileName || title),
    name: fileName || `${title}.xls`,
    savedPath,
  }
}

function safeName(name: string): string {
  return withSingleBlanks(withoutReservedSigns(name)).slice(0, 120) || '一体化导出.xls'
}

/** Answers how many rows are stale afterwards. */
function storeList(
  db: Connection,
  list: PortalList,
  source: Source,
  batchId: string,
  syncedAt: string,
): number {
  const table = quoteIdentifier(list.table)
  db.run(`UPDATE ${table} SET sync_status = 'stale'`)
  for (const [index, record] of source.records.entries())
    upsert(db, table, {
      import_batch_id: batchId,
      source_file_name: source.name,
      source_file_path: source.savedPath ?? '',
      source_row_no: index + 1,
      sync_status: 'active',
      last_synced_at: syncedAt,
      ...list.mapRecord(portalRecordOf(record)),
      raw_json: JSON.stringify(record) ?? '{}',
      created_at: syncedAt,
    })
  db.run(`DELETE FROM ${table} WHERE coalesce(sync_key, '') = ''`)
  const [{ count }] = db.all<{ count: number }>(
    `SELECT count(*) AS count FROM ${table} WHERE sync_status = 'stale'`,
  )
  return count
}

function upsert(db: Connection, table: string, row: Row) {
  const columns = Object.keys(row)
  const renewed = columns.filter((name) => name !== 'sync_key' && name !== 'created_at')
  const assignments = renewed.map(quoteIdentifier).map((name) => `${name} = excluded.${name}`)
  db.run(
    `
    INSERT INTO ${table} (${columns.map(quoteIdentifier).join(', ')})
    VALUES (${columns.map(() => '?').join(', ')})
    ON CONFLICT (sync_key) DO UPDATE SET ${assignments.join(', ')}`,
    Object.values(row),
  )
}
