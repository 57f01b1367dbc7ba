/** Bytes as text and back. `Uint8Array` has methods for it, but not in an Edge without updates. */

const BYTES_PER_CALL = 8192

export function toBase64(bytes: Uint8Array): string {
  let characters = ''
  // Each byte becomes an argument of its own, and engines limit how many one call takes; in slices
  // of 8192, 20,000 bytes need three calls.
  for (let start = 0; start < bytes.length; start += BYTES_PER_CALL)
    characters += Reflect.apply(
      String.fromCharCode,
      undefined,
      bytes.subarray(start, start + BYTES_PER_CALL),
    )
  return btoa(characters)
}

export function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const characters = atob(text)
  const bytes = new Uint8Array(characters.length)
  for (let index = 0; index < bytes.length; index++) bytes[index] = characters.charCodeAt(index)
  return bytes
}

export function toHex(bytes: Uint8Array): string {
  // The zero in front matters, as `fromHex` reads pairs: 10 must be 0a.
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
}

export function fromHex(text: string): Uint8Array<ArrayBuffer> {
  // Empty text has no match, so null becomes an empty array.
  return Uint8Array.from(text.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16))
}
