import assert from 'node:assert/strict'
import { test } from 'node:test'
import { firstUnread, isUnread, shownRecords, withRows } from './pieces.ts'

const row = (id: number) => ({ id, md_row_id: null, md_created_at: null, md_updated_at: null })
const ids = (rows: { id: number }[]) => rows.map(({ id }) => (id < 0 ? '?' : id)).join(' ')

test('a long page knows its length at once and its rows piece by piece', () => {
  const first = shownRecords({ total: 7, rows: [row(4), row(3)] }, 2, { page: 1, pageSize: 100 })
  assert.equal(ids(first.rows), '? ? 4 3 ? ? ?')
  assert.equal(new Set(first.rows.map(({ id }) => id)).size, 7)
  assert.deepEqual([firstUnread(first.rows, 2, 3), firstUnread(first.rows, 2, 99)], [undefined, 4])

  const more = withRows(first, 4, [row(2), row(1), row(0)])
  assert.equal(ids(more.rows), '? ? 4 3 2 1 0')
  assert.equal(more.rows.filter(isUnread).length, 2)
})

test('a page is as long as what is left for it', () => {
  const lengthOf = (total: number, page: number) =>
    shownRecords({ total, rows: [] }, 0, { page, pageSize: 100 }).rows.length
  assert.deepEqual([lengthOf(250, 1), lengthOf(250, 3), lengthOf(250, 4)], [100, 50, 0])
})
