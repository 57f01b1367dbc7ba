/*
 * Runs each text against a view of six pages; a string as outcome is the exact error message,
 * anything else the returned value.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parsePrintPageRange } from './page-range.ts'

const MALFORMED = '打印页码格式不正确，请输入 1 或 1-2'
/**
 * “a,9” pins which error wins: page 9 is reported although “a” is malformed too.
 */
const cases: [text: string, outcome: number[] | string | undefined][] = [
  [' ', undefined],
  ['1-3,5', [1, 2, 3, 5]],
  ['3～1，，2', [1, 2, 3]],
  ['a,9', '当前视图共 6 页，不能打印第 9 页'],
  ['a', MALFORMED],
  ['1,2-', MALFORMED],
  [',', MALFORMED],
]
for (const [text, outcome] of cases)
  test(`"${text}" of six pages`, () => {
    if (typeof outcome === 'string')
      assert.throws(() => parsePrintPageRange(text, 6), { message: outcome })
    else assert.deepEqual(parsePrintPageRange(text, 6), outcome)
  })
