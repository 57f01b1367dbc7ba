/*
 * Turns a secret into a text of salt and derived key, both in hex, and checks a later entry by
 * deriving again with the stored salt.
 */
import { fromHex, toHex } from '../bytes.ts'

/**
 * Not stored with the hash, so changing it makes existing hashes stop matching.
 */
const ROUNDS = 600_000

/** Salted, and slow on purpose: passwords of a few digits are soon guessed otherwise. */
export async function hashSecret(secret: string): Promise<string> {
  // A fresh salt makes equal secrets give different hashes.
  const salt = crypto.getRandomValues(new Uint8Array(16))
  return `${toHex(salt)}:${await derive(secret, salt)}`
}

export async function matchesSecret(secret: string, hash: string): Promise<boolean> {
  const [salt, derived] = hash.split(':')
  return (await derive(secret, fromHex(salt))) === derived
}

async function derive(secret: string, salt: Uint8Array<ArrayBuffer>): Promise<string> {
  const key = await crypto.subtle.importKey(
    'raw',
    new TextEncoder().encode(secret),
    'PBKDF2',
    false,
    ['deriveBits'],
  )
  const bits = await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt, iterations: ROUNDS },
    key,
    256,
  )
  return toHex(new Uint8Array(bits))
}
