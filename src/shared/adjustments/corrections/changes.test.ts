/*
 * Checks that tickedAfresh carries ticks to a newly compared list by key, since the second list is
 * built from new objects, and that a new decrease starts unticked.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { type Change, tickedAfresh } from './changes.ts'

test('a list that is compared again keeps the ticks, and gives new changes their own', () => {
  const change = (key: string, flag: Change['flag'] = 'normal'): Change => ({ key, flag })
  const before = [change('不要'), change('要'), change('降低也要', 'decrease')]
  const again = ['不要', '要', '新增'].map((key) => change(key))
  again.push(change('降低也要', 'decrease'), change('新的降低', 'decrease'))
  // Leaves 不要 unticked, and it must stay so.
  const last = { changes: before, ticked: new Set(before.slice(1)) }
  assert.deepEqual(
    [...tickedAfresh(again, last)].map(({ key }) => key),
    ['要', '新增', '降低也要'],
  )
})
