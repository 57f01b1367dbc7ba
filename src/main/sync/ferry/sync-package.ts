/** A package: a manifest in the clear, and the payload sealed with the pairing key. */

import { createCipheriv, createDecipheriv, randomBytes, randomUUID } from 'node:crypto'
import { parseJsonRecord } from '../../../shared/json.ts'
import {
  checkPackageAcceptance,
  type LocalSyncIdentity,
  refusal,
  type SyncPackageManifest,
  type SyncPayload,
  type SyncRefusal,
} from '../../../shared/sync/packages.ts'
import { now } from '../../app/clock.ts'
import { sha256Hex } from '../../app/digests.ts'
import { PAIRING_KEY_BYTES } from '../pairing/key.ts'
import { indentedJson, unzipEntries, zipEntries } from './zip.ts'

/**
 * 512 × 1024² is 536,870,912 bytes. The same bound holds in both directions: sealing stops as soon
 * as it is passed, and reading sets it as the limit of the archive and of a single entry.
 */
export const SYNC_PACKAGE_MAX_BYTES = 512 * 1024 ** 2

const SYNC_PACKAGE_ZIP_LIMITS = {
  maxArchiveBytes: SYNC_PACKAGE_MAX_BYTES,
  maxEntries: 16,
  maxEntryBytes: SYNC_PACKAGE_MAX_BYTES,
  maxTotalBytes: 2 * SYNC_PACKAGE_MAX_BYTES,
}
const MANIFEST = 'manifest.json'
const PAYLOAD = 'payload.enc'
const CIPHER = 'aes-256-gcm'
const IV_BYTES = 12
/**
 * A sealed payload begins with 12 bytes of IV and 16 bytes of GCM tag, so the ciphertext starts at
 * offset 28. Writer and reader must both keep to this layout.
 */
const HEAD_BYTES = IV_BYTES + 16

/**
 * The hash is left out because it is taken over the sealed bytes, which do not exist until
 * `writeSyncPackage` has encrypted the payload.
 */
type UnsealedManifest = Omit<SyncPackageManifest, 'payloadSha256'>

export type SyncReadResult =
  | { ok: true; manifest: SyncPackageManifest; payload: SyncPayload }
  | { ok: false; decision: SyncRefusal; manifest?: SyncPackageManifest }

export function newManifest(
  { nodeId: fromNodeId, ...sender }: LocalSyncIdentity,
  toNodeId: string,
  ackCursors: SyncPackageManifest['ackCursors'],
): UnsealedManifest {
  const createdAt = now().toISOString()
  return { ...sender, packageId: randomUUID(), fromNodeId, toNodeId, ackCursors, createdAt }
}

export function writeSyncPackage(
  content: { manifest: UnsealedManifest; payload: SyncPayload },
  key: Buffer,
): Promise<Buffer> {
  // The order is fixed by what contains what: the manifest holds the hash of the sealed payload,
  // and the checksums hold the hash of the finished manifest.
  const sealed = sealSyncPayload(jsonPieces(content.payload), key)
  const payloadSha256 = sha256Hex(sealed)
  const manifest = indentedJson({ ...content.manifest, payloadSha256 })
  return zipEntries({
    [MANIFEST]: manifest,
    [PAYLOAD]: sealed,
    'checksums.json': indentedJson({ [MANIFEST]: sha256Hex(manifest), [PAYLOAD]: payloadSha256 }),
  })
}

/** Never fails: the caller decides what becomes of a refused package. */
export async function readSyncPackage(
  bytes: Uint8Array,
  key: Buffer,
  local: LocalSyncIdentity,
): Promise<SyncReadResult> {
  const entries = await unzipEntries(bytes, '同步数据包', SYNC_PACKAGE_ZIP_LIMITS, [
    MANIFEST,
    PAYLOAD,
  ]).catch(() => undefined)
  if (!entries) return damaged('同步包无法解析，可能已损坏。')
  const sealed = entries.get(PAYLOAD)
  if (!sealed || !entries.has(MANIFEST)) return damaged('同步包结构不完整，已拒收。')
  const manifest = parseJsonRecord(String(entries.get(MANIFEST))) as SyncPackageManifest | undefined
  if (!manifest) return damaged('同步包清单损坏，已拒收。')

  // The manifest decides before any hashing or decryption, so a package it rules out is refused
  // for that reason and not for a wrong key.
  const decision = checkPackageAcceptance(manifest, local)
  if (!decision.accept) return { ok: false, decision, manifest }
  // The hash covers the ciphertext and needs no key. Damage is thus told apart from a wrong key,
  // which gets past this line and fails in the decryption below.
  if (sha256Hex(sealed) !== manifest.payloadSha256)
    return damaged('同步包校验失败（内容哈希不符），可能已被篡改或损坏，已拒收。', manifest)
  try {
    return { ok: true, manifest, payload: JSON.parse(String(openSyncPayload(sealed, key))) }
  } catch {
    const message = '同步包解密失败（密钥不符或内容被篡改），已拒收。'
    return { ok: false, decision: refusal('decrypt-failed', message), manifest }
  }
}

export function assertPackageSize(bytes: number) {
  if (bytes > SYNC_PACKAGE_MAX_BYTES)
    throw new Error('待发送同步包超过 512 MB，已停止写入；请先处理积压变更或重建首次同步')
}

/**
 * Damage of different kinds shares one refusal code, and the message alone tells the cases apart.
 * The manifest is passed along once it could be read.
 */
function damaged(message: string, manifest?: SyncPackageManifest): SyncReadResult {
  return { ok: false, decision: refusal('payload-hash-mismatch', message), manifest }
}

/** Piece by piece: a payload beyond the limit would be longer than any text can be. */
function* jsonPieces(payload: SyncPayload): Generator<string> {
  // A field that is not an array is dropped without an error, so a single value must travel as a
  // list, as `restoredAt` of the baseline does. `{ kind: 'baseline', changes: [] }` becomes
  // `{"kind":"baseline","changes":[]}`.
  const { kind, ...lists } = payload
  yield `{"kind":${JSON.stringify(kind)}`
  for (const [name, list] of Object.entries<unknown>(lists)) {
    if (!Array.isArray(list)) continue
    yield `,${JSON.stringify(name)}:[`
    for (const [index, item] of list.entries()) yield (index ? ',' : '') + JSON.stringify(item)
    yield ']'
  }
  yield '}'
}

function sealSyncPayload(plaintext: Iterable<string>, key: Buffer): Buffer {
  // GCM loses its protection when an IV repeats under one key, and the pairing key serves many
  // packages, hence a new IV for each.
  const iv = randomBytes(IV_BYTES)
  const cipher = createCipheriv(CIPHER, checkedKey(key), iv)
  const pieces: Buffer[] = []
  // Counting from 28 makes the sum the length of the sealed result, so the limit stops an
  // oversized payload before the rest of it is turned into text.
  let bytes = HEAD_BYTES
  for (const text of plaintext) {
    const piece = cipher.update(text, 'utf8')
    bytes += piece.length
    assertPackageSize(bytes)
    pieces.push(piece)
  }
  // The tag exists only after `final`, so this must come before `getAuthTag` in the next line.
  pieces.push(cipher.final())
  return Buffer.concat([iv, cipher.getAuthTag(), ...pieces])
}

function openSyncPayload(sealed: Buffer, key: Buffer): Buffer {
  if (sealed.length < HEAD_BYTES) throw new Error('同步载荷长度不足，可能已损坏')
  const decipher = createDecipheriv(CIPHER, checkedKey(key), sealed.subarray(0, IV_BYTES))
  decipher.setAuthTag(sealed.subarray(IV_BYTES, HEAD_BYTES))
  const plaintext = decipher.update(sealed.subarray(HEAD_BYTES))
  // This throws when the tag does not match. The plaintext above is unverified until then and must
  // not leave the method earlier.
  decipher.final()
  return plaintext
}

function checkedKey(key: Buffer): Buffer {
  if (key.length !== PAIRING_KEY_BYTES)
    throw new Error(`同步密钥长度非法：应为 ${PAIRING_KEY_BYTES} 字节，实为 ${key.length}`)
  return key
}
