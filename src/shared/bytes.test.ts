/*
 * Compares the four converters with the runtime's own `toBase64` and `toHex` in both directions;
 * 20,000 bytes make `toBase64` join three slices, and 0 covers empty input.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fromBase64, fromHex, toBase64, toHex } from './bytes.ts'

test('bytes are written as everybody writes them, and read back', () => {
  for (const length of [0, 1, 20_000]) {
    const bytes = Uint8Array.from({ length }, (_, index) => index * 7)
    const [base64, hex] = [bytes.toBase64(), bytes.toHex()]
    assert.deepEqual([toBase64(bytes), toHex(bytes)], [base64, hex])
    assert.deepEqual([fromBase64(base64), fromHex(hex)], [bytes, bytes])
  }
})
