/** The one file that pairs two PCs: the offer with the key, and a sealed copy of all data. */

import { parseJsonRecord } from '../../../shared/json.ts'
import { INITIAL_SYNC_FORMAT, type InitialSyncOffer } from '../../../shared/sync/packages.ts'
import { visitSafeZip } from '../../app/zip/index.ts'
import { PAIRING_KEY_BYTES } from '../pairing/key.ts'
import { localSyncVersions } from '../pairing/nodes.ts'
import { indentedJson, unzipEntries, zipEntries } from './zip.ts'

/**
 * 1 GiB, that is 1,073,741,824 bytes. It bounds the archive as well as each single entry; all
 * entries together may unpack to twice that.
 */
export const INITIAL_PACKAGE_MAX_BYTES = 1024 ** 3
export const INITIAL_PACKAGE_LABEL = '首次同步数据包'
export const PACKAGE_FILE_FILTERS = [{ name: '同步数据包', extensions: ['zip'] }]

const INITIAL_PACKAGE_ZIP_LIMITS = {
  maxArchiveBytes: INITIAL_PACKAGE_MAX_BYTES,
  maxEntries: 8,
  maxEntryBytes: INITIAL_PACKAGE_MAX_BYTES,
  maxTotalBytes: 2 * INITIAL_PACKAGE_MAX_BYTES,
}
/**
 * Both names are written, read and used to recognise the package. After a change, packages already
 * written would no longer be known as initial ones.
 */
const OFFER = 'initial.json'
const BASELINE = 'baseline.pkg'

export function writeInitialSyncPackage(offer: InitialSyncOffer, baseline: Buffer) {
  return zipEntries({ [OFFER]: indentedJson(offer), [BASELINE]: baseline })
}

export async function readInitialSyncPackage(
  bytes: Uint8Array,
): Promise<{ offer: InitialSyncOffer; key: Buffer; baselinePackage: Buffer }> {
  // Any failure to unpack ends in one message for the user; the cause keeps the detail.
  const entries = await unzipEntries(bytes, INITIAL_PACKAGE_LABEL, INITIAL_PACKAGE_ZIP_LIMITS, [
    OFFER,
    BASELINE,
  ]).catch((cause) => {
    throw new Error('首次同步数据包无法解析，可能已损坏', { cause })
  })
  const baselinePackage = entries.get(BASELINE)
  // The archive could be read but lacks one of the two entries, so it is some other ZIP and not a
  // damaged package.
  if (!baselinePackage || !entries.has(OFFER)) throw new Error('所选 ZIP 不是首次同步数据包')
  const offer = parseJsonRecord(String(entries.get(OFFER))) as InitialSyncOffer | undefined
  if (!offer) throw new Error('首次同步数据包说明文件损坏')
  // Comes before the key is decoded, since it makes sure that keyBase64 is a string at all.
  validateInitialSyncOffer(offer)
  const key = Buffer.from(offer.keyBase64, 'base64')
  // Decoding base64 skips invalid characters instead of failing, so a mangled key shows only in
  // its length.
  if (key.length !== PAIRING_KEY_BYTES) throw new Error('首次同步数据包中的同步密钥无效')
  return { offer, key, baselinePackage }
}

/** Looks only at the names in the archive. */
export async function isInitialSyncPackage(filePath: string): Promise<boolean> {
  const names = new Set<string>()
  // True needs both names; further entries do not matter. An archive that cannot be visited counts
  // as false, so callers need no error handling. The cleanup and the removal of superseded
  // packages spare a file for which this is true.
  return visitSafeZip(filePath, INITIAL_PACKAGE_LABEL, INITIAL_PACKAGE_ZIP_LIMITS, (entry) => {
    names.add(entry.fileName)
  }).then(
    () => names.has(OFFER) && names.has(BASELINE),
    () => false,
  )
}

function validateInitialSyncOffer(offer: InitialSyncOffer) {
  const { appVersion, protocolVersion, schemaVersion, syncPairId } = offer
  const { authorityNodeId, authorityName, receiverNodeId, keyBase64 } = offer
  const texts = [appVersion, syncPairId, authorityNodeId, authorityName, receiverNodeId, keyBase64]
  // The shape is checked before the versions, so the comparison below works on real strings and
  // integers. The pattern admits letters, digits, underscore and hyphen, which keeps path
  // separators and dots out of the folder name.
  const isWellFormed =
    offer.format === INITIAL_SYNC_FORMAT &&
    offer.version === 1 &&
    [protocolVersion, schemaVersion].every(Number.isInteger) &&
    texts.every((text) => typeof text === 'string') &&
    // It becomes the name of a folder.
    /^[\w-]+$/.test(syncPairId)
  if (!isWellFormed) throw new Error('首次同步数据包的初始化信息无效')

  // Both sides are brought into one text, such as 2.1.0/协议3/结构8, which serves for the comparison
  // and the message alike. A difference in any of the three parts refuses the package, whichever
  // side is newer.
  const [theirs, ours] = [offer, localSyncVersions()].map(
    (it) => `${it.appVersion}/协议${it.protocolVersion}/结构${it.schemaVersion}`,
  )
  if (theirs !== ours)
    throw new Error(`两端版本不一致（数据包 ${theirs}，本机 ${ours}），请先升级到同一版本`)
}
