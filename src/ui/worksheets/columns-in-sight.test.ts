import assert from 'node:assert/strict'
import { test } from 'node:test'
import { columnsInSight } from './columns-in-sight.ts'

test('only columns in sight are drawn, and those that stick', () => {
  const columns = [100, 50, 100, 100, 100].map((width, index) => ({ width, isSticky: index === 1 }))
  const drawn = (left: number, right: number) =>
    columnsInSight(columns, left, right).map(({ index, gap }) => `${gap}+${index}`)
  assert.deepEqual(drawn(0, 150), ['0+0', '0+1'])
  assert.deepEqual(drawn(260, 350), ['100+1', '100+3'])
  assert.deepEqual(drawn(350, 900), ['100+1', '200+4'])
})
