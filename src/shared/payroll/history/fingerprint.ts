import { toTrimmedText } from '../../text.ts'

export interface FingerprintEntry {
  identity: string
  values: Record<string, unknown>
}

/**
 * The entry count and a hash of the entries, whatever their order. Stored values are compared with
 * it and the other PC works it out too, so its form never changes.
 */
export function computeLocalReconcileFingerprint(entries: readonly FingerprintEntry[]): string {
  return `${entries.length}:${fnv1a64(entries.map(entryText).sort().join('\u0003'))}`
}

function entryText({ identity, values }: FingerprintEntry) {
  const pairs = Object.keys(values)
    .sort()
    .map((field) => `${field}=${valueText(values[field])}`)
  return `${identity.trim().toUpperCase()}\u0002${pairs.join('\u0001')}`
}

/** Longer digits are identity and account numbers, which no number holds exactly. */
function valueText(value: unknown) {
  const text = toTrimmedText(value)
  const isAmount = text !== '' && text.length <= 15 && Number.isFinite(Number(text))
  return isAmount ? Number(text).toFixed(4) : text
}

/** In two halves of 32 bits, which is many times faster than with bigint. The prime is 2^40 + 435. */
function fnv1a64(text: string) {
  let high = 0xcbf29ce4
  let low = 0x84222325
  for (let index = 0; index < text.length; index++) {
    low = (low ^ text.charCodeAt(index)) >>> 0
    const product = low * 435
    high = (Math.imul(high, 435) + (low << 8) + Math.floor(product / 2 ** 32)) >>> 0
    low = product >>> 0
  }
  return [high, low].map((half) => half.toString(16).padStart(8, '0')).join('')
}
