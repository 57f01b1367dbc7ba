/** The key that seals every package. It never enters the database, and so no backup of it. */

import { randomUUID } from 'node:crypto'
import { mkdir, readFile } from 'node:fs/promises'
import path from 'node:path'
import { messageOf } from '../../../shared/text.ts'
import { shell } from '../../app/environment.ts'
import { replaceFile } from '../../app/files.ts'
import { dataRootPath } from '../../app/instance/index.ts'
import type { SyncNode } from './nodes.ts'

export const PAIRING_KEY_BYTES = 32

/** Answers the reference under which it lies. */
export async function storePairingKey(key: Buffer, self: SyncNode): Promise<string> {
  const { secureStorage } = shell()
  if (!(await secureStorage.isAvailable()))
    throw new Error('当前系统保险柜不可用，无法安全保存同步配对密钥')
  // A PC that has a reference keeps it, so a new key replaces the old file and the reference in
  // the database stays valid.
  const keyRef = self.keyRef || randomUUID()
  await mkdir(path.dirname(keyFile(keyRef)), { recursive: true })
  // The key is encrypted as base64 text, and loadPairingKey has to decode it the same way; 32
  // bytes make 44 characters.
  replaceFile(keyFile(keyRef), await secureStorage.encrypt(key.toString('base64')))
  return keyRef
}

export async function loadPairingKey({ keyRef }: SyncNode): Promise<Buffer> {
  if (!keyRef) throw new Error('本机尚未保存同步配对密钥，请重新完成配对')
  const { secureStorage } = shell()
  if (!(await secureStorage.isAvailable()))
    throw new Error('当前系统保险柜不可用，无法读取同步配对密钥')
  // Reading and decrypting share one handler, so a missing file and a failed decryption give the
  // same advice, with the cause attached.
  const text = await readFile(keyFile(keyRef))
    .then((encrypted) => secureStorage.decrypt(encrypted))
    .catch((cause) => {
      throw new Error(`无法读取同步配对密钥（${messageOf(cause)}），请重试或重新完成配对`, {
        cause,
      })
    })
  const key = Buffer.from(text, 'base64')
  // Node skips invalid characters when it decodes base64 and does not throw, so damaged text shows
  // itself here only by a wrong length.
  if (key.length !== PAIRING_KEY_BYTES) throw new Error('同步配对密钥损坏，请重新完成配对')
  return key
}

function keyFile(keyRef: string): string {
  return dataRootPath('sync', 'keys', `${keyRef}.key`)
}
