import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pagingText, previousPage } from './paging.ts'

const cases: [total: number, page: number, pageSize: number, text: string][] = [
  [250, 1, 100, '共 250 行，1-100（1/3 页）'],
  [250, 3, 100, '共 250 行，201-250（3/3 页）'],
  [250, 1, 100_000, '共 250 行，1-250（1/1 页）'],
  [200, 2, 100, '共 200 行，101-200（2/2 页）'],
  [0, 1, 100, '共 0 行，0-0（1/1 页）'],
]
for (const [total, page, pageSize, text] of cases)
  test(text, () => assert.equal(pagingText({ total, page, pageSize }), text))

test('from a page that is gone, back leads to the last one there is', () => {
  assert.equal(previousPage({ total: 250, page: 3, pageSize: 100 }), 2)
  assert.equal(previousPage({ total: 120, page: 5, pageSize: 100 }), 2)
  assert.equal(previousPage({ total: 0, page: 5, pageSize: 100 }), 1)
})
