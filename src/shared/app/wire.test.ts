/*
 * Checks that values come back from the wire format unchanged, that long lists of like rows are
 * shortened on the way, and that damaged or forged text is refused.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { fromWire, toWire } from './wire.ts'

/**
 * More rows than the fifty that `packRows` asks for. The values include look-alikes such as '1'
 * and 1, or null and 'null', which must not be merged.
 */
const rows = Array.from({ length: 200 }, (_, id) => ({
  id,
  工资批次编码: id % 2 ? '001' : '1',
  实发合计: id % 3 ? 4321.05 : 1,
  备注: [null, '', false, 0, 'null'][id % 5],
}))
const last = rows[199]

/**
 * Most of the lists add one row that breaks the common shape, so that `packRows` gives up and the
 * list has to arrive some other way.
 */
const cases: [what: string, value: unknown][] = [
  ['what JSON lacks', [undefined, Number.NaN, 5n, { at: new Date(0) }, new Uint8Array([1, 2])]],
  ['lists of rows', { rows, sheets: [{ rows }] }],
  ['a row with a key more', [...rows, { ...last, 姓名: '王芳' }]],
  ['a row with a key less', [...rows, { id: 200 }]],
  ['a row with another key', [...rows, { id: 200, 姓名: '王芳', 实发合计: 1, 备注: '' }]],
  ['a row with a date', [...rows, { ...last, 备注: new Date(0) }]],
  ['a row with no number', [...rows, { ...last, 实发合计: Number.NaN }]],
  ['a gap among the rows', [...rows, null]],
  ['empty rows', rows.map(() => ({}))],
  ['a column called __proto__', rows.map(({ id }) => ({ ['__proto__']: id || null }))],
]
for (const [what, value] of cases)
  test(`arrives as it was sent: ${what}`, () => assert.deepEqual(fromWire(toWire(value)), value))

test('a long list of rows travels in less than half of its JSON', () => {
  assert.ok(toWire(rows).length < JSON.stringify(rows).length / 2)
})

test('a forged mark changes no prototype, and is not read for ever', () => {
  // The path leads through `__proto__`, so following it would set `isAdmin` on every plain object.
  const forged = { value: {}, marks: [[['__proto__', 'isAdmin'], 'number', '1']] }
  assert.throws(() => fromWire(JSON.stringify(forged)), /已损坏/)
  assert.ok(!('isAdmin' in {}))
  // A first row without keys uses up no cells, so unpacking would loop without end if it were not
  // refused.
  const endless = { value: null, marks: [[[], 'rows', { first: {}, values: [], cells: [0] }]] }
  assert.throws(() => fromWire(JSON.stringify(endless)), /已损坏/)
})
