/*
 * Checks that a secret can be read back with the same stored key, and that another key or a
 * changed byte makes decryption fail.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { createSecureStorage } from './secure-storage.ts'

function memoryKeyStore() {
  let kept: string | undefined
  return {
    read: async () => kept,
    write: async (key: string) => {
      kept = key
    },
  }
}

test('only the holder of the key reads a secret, and only unchanged', async () => {
  const keyStore = memoryKeyStore()
  const encrypted = await createSecureStorage(keyStore).encrypt('密码 246810')
  assert.equal(encrypted.includes('246810'), false)
  assert.equal(await createSecureStorage(keyStore).decrypt(encrypted), '密码 246810')

  // A fresh store gets a key of its own, which doesn't fit.
  await assert.rejects(createSecureStorage(memoryKeyStore()).decrypt(encrypted))
  // One flipped bit in the last byte is enough to fail the authentication.
  encrypted[encrypted.length - 1] ^= 1
  await assert.rejects(createSecureStorage(keyStore).decrypt(encrypted))
})

test('without a key store there is no secure storage', async () => {
  // The store's failure must become `false`, not a rejection.
  const closed = () => Promise.reject(new Error('没有密钥存储'))
  assert.equal(await createSecureStorage({ read: closed, write: closed }).isAvailable(), false)
})
