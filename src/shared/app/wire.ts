import { fromBase64, toBase64 } from '../bytes.ts'
import { packRows, unpackRows } from './packed-rows.ts'

/**
 * Values between core and pages: JSON, which would turn an undefined list entry into null, a date
 * into text and bytes into an object. Such values travel beside the JSON and are put back. So do
 * long lists of rows, packed: the way into the browser costs by the byte.
 */
type Mark = [path: (string | number)[], kind: keyof typeof revive, content: unknown]

const revive = {
  undefined: () => undefined,
  number: Number,
  bigint: BigInt,
  date: (text: string) => new Date(Number(text)),
  bytes: fromBase64,
  rows: unpackRows,
}

export function toWire(value: unknown): string {
  const marks: Mark[] = []
  const plain = withoutMarked(value, [], marks)
  return JSON.stringify({ value: plain, marks: marks.length ? marks : undefined })
}

export function fromWire(text: string): unknown {
  const wire: { value: unknown; marks?: Mark[] } = JSON.parse(text)
  for (const [path, kind, content] of wire.marks ?? []) {
    let parent = wire as Record<string | number, unknown>
    let key: string | number = 'value'
    for (const step of path) {
      parent = parent[key] as typeof parent
      key = step
      // A request is read before its sender is known: no path may lead into a prototype.
      if (!Object.hasOwn(parent, key)) throw new Error('收到的内容已损坏，无法读取')
    }
    parent[key] = revive[kind](content as never)
  }
  return wire.value
}

/** The value itself when JSON keeps it whole, so that large answers are not copied. */
function withoutMarked(value: unknown, path: (string | number)[], marks: Mark[]): unknown {
  const mark = markOf(value)
  if (mark) {
    marks.push([[...path], ...mark])
    return null
  }
  if (typeof value !== 'object' || value === null) return value
  let copy: Record<string | number, unknown> | undefined
  for (const key of Array.isArray(value) ? value.keys() : Object.keys(value)) {
    const member = (value as Record<string | number, unknown>)[key]
    if (member === null || typeof member === 'string') continue
    if (member === undefined && !Array.isArray(value)) continue
    path.push(key)
    const plain = withoutMarked(member, path, marks)
    path.pop()
    if (plain === member) continue
    copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string | number, unknown>
    copy[key] = plain
  }
  return copy ?? value
}

function markOf(value: unknown): [keyof typeof revive, unknown] | undefined {
  if (value === undefined) return ['undefined', '']
  if (typeof value === 'number' && !Number.isFinite(value)) return ['number', String(value)]
  if (typeof value === 'bigint') return ['bigint', String(value)]
  if (value instanceof Date) return ['date', String(value.getTime())]
  if (value instanceof Uint8Array) return ['bytes', toBase64(value)]
  const rows = Array.isArray(value) ? packRows(value) : undefined
  return rows && ['rows', rows]
}
