/** Two real cores and the ferry disk between them. */

import assert from 'node:assert/strict'
import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { visitSafeZip } from '../../src/main/app/zip/index.ts'
import { zipEntries } from '../../src/main/sync/ferry/zip.ts'
import type { SyncConflictChoice, SyncConflictView } from '../../src/shared/sync/conflicts.ts'
import type { UnifiedSyncRunResult, UnifiedSyncStatus } from '../../src/shared/sync/status.ts'
import type { TestCore, TestCoreOptions } from './core.ts'
import { SAMPLE_DAY } from './month.ts'

/** It finds no browser, so a run's pages are estimated: counting them would take most of the time. */
export const PAYDAY_PC: TestCoreOptions = {
  now: SAMPLE_DAY,
  env: { PATH: '', PAYROLL_BROWSER: '' },
}

/** By table and identity, what both PCs must agree on. */
export type SyncedData = Record<string, Record<string, unknown>>

/** Row ids, paths and bookkeeping of one PC; and when and why it outdated a run. */
const OWN_COLUMNS =
  /^(id|sync_uid|synced_at|md_updated_at|dup_warning_id|local_invoice_id|outdated_(at|reason)|archive_(dir|manifest)|quota_match_local_summary)$|_path$/
const OWN_UPDATE_TIMES = ['mobile_invoice_captures', 'temporary_payroll_periods']
const OWN_BATCH_COLUMNS = ['import_file_hash', 'import_status', 'updated_at']

/** Both must be logged in. Answers the path of the first-sync file. */
export async function createFirstSyncFile(authority: TestCore): Promise<string> {
  await authority.queueDialogs(join(authority.root, 'first.zip'))
  return (await authority.request('sync:create-initial-package')).filePath
}

export async function importFirstSyncFile(receiver: TestCore, filePath: string) {
  await receiver.queueDialogs(filePath)
  return receiver.request('sync:import-initial-package')
}

/** Answers the path of the backup. */
export async function backUp(pc: TestCore): Promise<string> {
  await pc.queueDialogs(join(pc.root, '旧电脑.qhxcbackup'))
  return (await pc.request('backup:create-full')).filePath
}

/** As a new PC is set up, or an old one brought back. It must rebuild before it can be paired. */
export async function restoreBackup(pc: TestCore, filePath: string) {
  await pc.queueDialogs(filePath, '保存后重启恢复', '确认恢复并重启')
  await pc.request('backup:restore-full')
  await pc.login()
}

/** Also turns the automatic sync off. Answers the folder in which their packages lie. */
export async function pairPcs(authority: TestCore, receiver: TestCore): Promise<string> {
  await importFirstSyncFile(receiver, await createFirstSyncFile(authority))
  for (const pc of [authority, receiver]) await joinFerry(pc, join(authority.root, 'ferry'))
  const { mediaPath = '', syncPairId = '' } = await syncStatus(authority)
  return join(mediaPath, syncPairId)
}

/** Without the automatic sync. */
export async function joinFerry(pc: TestCore, folder: string) {
  await pc.request('sync:set-auto-settings', { enabled: false })
  await pc.queueDialogs(folder)
  await pc.request('sync:choose-media')
}

export const syncStatus = (pc: TestCore): Promise<UnifiedSyncStatus> =>
  pc.request('sync:get-status')
export const sync = (pc: TestCore): Promise<UnifiedSyncRunResult> => pc.request('sync:run')
export const listConflicts = (pc: TestCore): Promise<SyncConflictView[]> =>
  pc.request('sync:list-conflicts')

export async function decideAll(pc: TestCore, choice: SyncConflictChoice) {
  for (const { id } of await listConflicts(pc))
    await pc.request('sync:resolve-conflict', id, choice)
}

export function packagesIn(folder: string): string[] {
  const names = existsSync(folder) ? readdirSync(folder).sort() : []
  return names.filter((name) => name.endsWith('.zip')).map((name) => join(folder, name))
}

/** Syncs in turns until nothing moves; answers the last run of each. */
export async function syncUntilStill(
  pcs: readonly TestCore[],
  run: typeof sync = sync,
): Promise<UnifiedSyncRunResult[]> {
  let before = ''
  for (let round = 0; round < 12; round++) {
    const runs: UnifiedSyncRunResult[] = []
    for (const pc of pcs) runs.push(await run(pc))
    const standing = JSON.stringify(runs.map((it) => [it.message, it.status.pendingChanges]))
    if (standing === before && runs.every((it) => !it.receivedChanges && !it.conflicts)) return runs
    before = standing
  }
  assert.fail(`The two PCs never come to rest: ${before}`)
}

export async function assertInStep(p: TestCore, q: TestCore) {
  for (const { warnings, status } of await syncUntilStill([p, q]))
    assert.deepEqual([warnings, status.openConflicts], [[], 0])
  await assertEqualData(p, q)
}

export async function assertEqualData(p: TestCore, q: TestCore) {
  const [ours, theirs] = await Promise.all([p, q].map(readSyncedData))
  for (const key of Object.keys({ ...ours, ...theirs }))
    assert.deepEqual({ [key]: theirs[key] }, { [key]: ours[key] })
}

export function contentOf(table: string, row: Record<string, unknown>): Record<string, unknown> {
  const isOwn = (column: string) =>
    OWN_COLUMNS.test(column) ||
    (OWN_UPDATE_TIMES.includes(table) && column === 'updated_at') ||
    (table === 'reimbursement_batch' && OWN_BATCH_COLUMNS.includes(column))
  return Object.fromEntries(Object.entries(row).filter(([column]) => !isOwn(column)))
}

/** A month of the history counts by its content, whatever the identities of its rows. */
async function readSyncedData(pc: TestCore): Promise<SyncedData> {
  const tables = await pc.sql(`
    SELECT name
    FROM sqlite_master JOIN sync_table_registry ON table_name = name
    WHERE sync_class = 'sync' AND NOT deprecated`)
  const rowsOf = new Map<string, Record<string, unknown>[]>()
  for (const { name } of tables)
    rowsOf.set(name, await pc.sql(`SELECT * FROM "${name}" WHERE sync_uid IS NOT NULL`))
  const identify = (table: string, row: Record<string, unknown> = {}) => {
    if (table === 'history_salary_periods') return `${row.unit_key} ${row.year}-${row.month}`
    return table === 'history_salary_records' ? JSON.stringify(contentOf(table, row)) : row.sync_uid
  }
  const data: SyncedData = {}
  for (const [table, rows] of rowsOf) {
    const references = await pc.sql('SELECT * FROM pragma_foreign_key_list(?)', table)
    for (const stored of rows) {
      const row = { ...stored }
      for (const { table: parent, from } of references)
        row[from] = identify(
          parent,
          rowsOf.get(parent)?.find(({ id }) => id === stored[from]),
        )
      data[`${table} ${identify(table, row)}`] = contentOf(table, row)
    }
  }
  return data
}

/** Packs the file anew after `change` has had its entries. */
export async function repackage(
  file: string,
  change: (entries: Record<string, Buffer>) => unknown,
) {
  const entries: Record<string, Buffer> = {}
  const limits = { maxArchiveBytes: 1e9, maxEntries: 9, maxEntryBytes: 1e9, maxTotalBytes: 1e9 }
  await visitSafeZip(file, file, limits, async ({ fileName }, open) => {
    entries[fileName] = Buffer.concat(await (await open()).toArray())
  })
  await change(entries)
  writeFileSync(file, await zipEntries(entries))
}
