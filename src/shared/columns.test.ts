/*
 * Checks on sample rows which ones hold no data: numbered columns, empty rows and repeated
 * headers, but neither amounts nor people.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isRowOfColumnNumbers, isWithoutData } from './columns.ts'

/**
 * In [1, 170, 180, 190] the second cell may be 4 at most, so 170 fails; [1, 2] has too few cells.
 */
const cases: [cells: (string | number | null)[], isNumbering: boolean][] = [
  [[1, 2, 3], true],
  [['栏 次', null, '1', '2=1'], true],
  [['甲', '乙', '①', '（2）', '¥3.00', '4', '3-4'], true],
  [[1, 2, 4, 5, 7], true],
  [[1, 170, 180, 190], false],
  [[1, '韩一', 3, 4], false],
  [[null, null, 3000, 240, 2760], false],
  [[1, 2], false],
]
test('a row that numbers the columns is told from one of amounts', () => {
  for (const [cells, isNumbering] of cases)
    assert.equal(isRowOfColumnNumbers(cells), isNumbering, cells.join())
})

test('on the next page the title is no data either', () => {
  const head = [
    ['教职工花名册', null],
    ['姓名', '人员状态'],
  ]
  // One equal cell is not enough: 人员状态 repeats the header, 韩一 does not.
  const rows = [
    ...head,
    ['姓 名', '人员\n状态'],
    [null, null],
    ['韩一', null],
    ['韩一', '人员状态'],
  ]
  assert.deepEqual(
    rows.map((cells) => isWithoutData(cells, head)),
    [true, true, true, true, false, false],
  )
})
