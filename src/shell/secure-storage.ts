/*
 * Encrypts texts with AES-256-GCM under a single key from the key store, created at first use. The
 * result is self-contained: 12 bytes of IV, 16 of tag, then the body from byte 28, and `decrypt`
 * cuts it at the same places.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import type { SecureStorage } from './types.ts'

/** Where the one key of the current user lies: the system's key store. */
export interface KeyStore {
  read(): Promise<string | undefined>
  write(key: string): Promise<void>
}

const ivBytes = 12
const tagBytes = 16

export function createSecureStorage(keyStore: KeyStore): SecureStorage {
  return {
    async isAvailable() {
      try {
        // Not just a look: this creates and stores the key if there is none.
        await obtainKey(keyStore)
        return true
      } catch {
        return false
      }
    },

    async encrypt(text) {
      // GCM must not use an IV twice with the same key, so each text draws a new one.
      const iv = randomBytes(ivBytes)
      const cipher = createCipheriv('aes-256-gcm', await obtainKey(keyStore), iv)
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
      return Buffer.concat([iv, cipher.getAuthTag(), body])
    },

    async decrypt(encrypted) {
      const iv = encrypted.subarray(0, ivBytes)
      const decipher = createDecipheriv('aes-256-gcm', await obtainKey(keyStore), iv, {
        authTagLength: tagBytes,
      })
      decipher.setAuthTag(encrypted.subarray(ivBytes, ivBytes + tagBytes))
      const body = encrypted.subarray(ivBytes + tagBytes)
      // `final` throws when the tag doesn't match, before any text is returned.
      return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8')
    },
  }
}

async function obtainKey(keyStore: KeyStore) {
  try {
    let key = await keyStore.read()
    if (!key) {
      await keyStore.write(randomBytes(32).toString('base64'))
      // Read back: the other installation may have written its key at the same moment.
      key = await keyStore.read()
    }
    if (!key) throw new Error('The key store does not keep what it is given')
    return Buffer.from(key, 'base64')
  } catch (cause) {
    throw new Error('本机的密钥存储不可用，无法保存或读取加密的内容', { cause })
  }
}
