/** The files on the ferry disk: what they hold, how they are named, and who may read them. */

import { localTimestamp } from '../dates.ts'
import type { RecordIdentity, RecordPayload, StoredValues, SyncChange } from './changes.ts'
import type { HistoryMonthSnapshot } from './history-months.ts'

export const SYNC_PROTOCOL_VERSION = 3
export const SYNC_SCHEMA_VERSION = 4
export const INITIAL_SYNC_FORMAT = 'qinghe.unified-sync.initial'

/** Both PCs must agree in all three. */
export interface SyncVersions {
  protocolVersion: number
  schemaVersion: number
  appVersion: string
}

export interface LocalSyncIdentity extends SyncVersions {
  syncPairId: string
  nodeId: string
}

export interface SyncPackageManifest extends SyncVersions {
  syncPairId: string
  packageId: string
  fromNodeId: string
  toNodeId: string
  /** By node id: up to which sequence the writer has all changes of that node. */
  ackCursors: Record<string, number>
  createdAt: string
  payloadSha256: string
}

export interface IncrementalPayload {
  kind: 'incremental'
  changes: SyncChange[]
  /** These will never be sent; the acknowledgement passes over them. */
  voidedSequences?: number[]
  /** Their changes are held back, yet the other PC must know what has been paid by them. */
  contestedRecords?: ContestedRecord[]
  /** As in the baseline. */
  restoredAt?: string[]
  /** The sender's last push before that restore, and its last one so far, by the ids of `last-push.ts`. */
  pushBeforeRestore?: string[]
  lastPush?: string[]
}

/** The sender's present version of a record that it lists as in conflict. */
export interface ContestedRecord extends RecordIdentity {
  values: StoredValues
}

export interface BaselinePayload {
  kind: 'baseline'
  changes: []
  baselineChunks?: BaselineChunk[]
  /** Only read: a single chunk in place of the list. */
  baseline?: BaselineChunk
  historyMonthStates?: HistoryMonthSnapshot[]
  /** When the sender's data was last restored from a backup: one time or none. */
  restoredAt?: string[]
}

export type SyncPayload = IncrementalPayload | BaselinePayload

export interface BaselineChunk {
  baselineId: string
  chunkIndex: number
  chunkCount: number
  tableName?: string
  rows: { syncUid: string; revision: number; payload: RecordPayload }[]
  /** In the first chunk: all tables that the baseline covers. */
  resetTables?: string[]
}

export interface InitialSyncOffer extends SyncVersions {
  format: typeof INITIAL_SYNC_FORMAT
  version: 1
  syncPairId: string
  authorityNodeId: string
  authorityName: string
  receiverNodeId: string
  keyBase64: string
  createdAt: string
}

export interface SyncRefusal {
  accept: false
  reason:
    | 'protocol-mismatch'
    | 'app-mismatch'
    | 'schema-mismatch'
    | 'not-paired'
    | 'loopback'
    | 'wrong-target'
    | 'payload-hash-mismatch'
    | 'decrypt-failed'
  message: string
}

export type SyncAcceptanceDecision = { accept: true } | SyncRefusal

export function refusal(reason: SyncRefusal['reason'], message: string): SyncRefusal {
  return { accept: false, reason, message }
}

export function checkPackageAcceptance(
  manifest: SyncPackageManifest,
  local: LocalSyncIdentity,
): SyncAcceptanceDecision {
  const { protocolVersion, appVersion, schemaVersion } = manifest
  if (protocolVersion !== local.protocolVersion)
    return refusal(
      'protocol-mismatch',
      `同步协议版本不一致（对端 ${protocolVersion}，本机 ${local.protocolVersion}），请先将两端升级到同一版本再同步。`,
    )
  if (appVersion !== local.appVersion)
    return refusal(
      'app-mismatch',
      `应用版本不一致（对端 ${appVersion}，本机 ${local.appVersion}），请先将两端升级到同一版本再同步。`,
    )
  if (schemaVersion !== local.schemaVersion) {
    const age = schemaVersion > local.schemaVersion ? '对端版本较新' : '对端版本较旧'
    return refusal(
      'schema-mismatch',
      `数据结构版本不一致（${age}：对端 ${schemaVersion}，本机 ${local.schemaVersion}）。请先将两端升级到同一版本（对端版本 ${appVersion}），再恢复同步。`,
    )
  }
  if (manifest.syncPairId !== local.syncPairId)
    return refusal('not-paired', '该同步包来自未配对的设备，已安全拒收。请先在管理设置中完成配对。')
  if (manifest.fromNodeId === local.nodeId)
    return refusal('loopback', '该同步包由本机生成，不能导回本机，已跳过。')
  if (manifest.toNodeId !== local.nodeId)
    return refusal(
      'wrong-target',
      '该同步包的目标设备不是本机，已安全拒收（可能插错了摆渡盘或拿错了包）。',
    )
  return { accept: true }
}

export function chunksOf({ baselineChunks, baseline }: BaselinePayload): BaselineChunk[] {
  if (Array.isArray(baselineChunks)) return baselineChunks
  return baseline ? [baseline] : []
}

export function syncPackageFileName(time: Date): string {
  return `数据包-${localTimestamp(time, '-')}.zip`
}

/** Earlier versions wrote `.qhxcpkg` files. */
export function isSyncPackageFileName(name: string): boolean {
  return /^(数据包-\d{8}-\d{6}(-\d+)?\.zip|工资交换包-(baseline|inc)-.*\.qhxcpkg)$/i.test(name)
}

export function legacyPackageLastSequence(name: string, nodeId: string): number | undefined {
  const prefix = `工资交换包-inc-${nodeId}-`.toLowerCase()
  if (!name.toLowerCase().startsWith(prefix)) return undefined
  const [, last] = /^\d+-(\d+)-[^.]+\.qhxcpkg$/i.exec(name.slice(prefix.length)) ?? []
  return last === undefined ? undefined : Number(last)
}
