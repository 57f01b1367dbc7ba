/*
 * Checks how far a printed sheet reaches and when it is refused for being too large. Both tests
 * build small sheets in memory and look at the number of printed rows or at the error.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { workbookSheetToPrintModel } from './workbook-sheets.ts'

function modelOf(rows: WorkbookSheet['rows'], merges: WorkbookSheet['merges'] = []) {
  const start = { name: '遗补', firstRow: 0, firstColumn: 0 }
  const sheet = { ...start, rows, values: [], failedCells: [], merges }
  return workbookSheetToPrintModel({ sheets: [sheet] }, '遗补', { paper: 'a4' })
}

test('a sheet ends with its last text or where its merge ends', () => {
  const merge = { firstRow: 2, firstColumn: 0, lastRow: 3, lastColumn: 1 }
  // A hundred rows holding only a blank must not lengthen the sheet: three rows remain, or four
  // when the merge starting at 合计 reaches index 3.
  const formatted = Array.from({ length: 100 }, () => [null, ' '])
  const rows = [['序号', '姓名'], [null, null], ['合计', null], ...formatted]
  assert.equal(modelOf(rows)?.cells.length, 3)
  assert.equal(modelOf(rows, [merge])?.cells.length, 4)
  assert.equal(modelOf(formatted), undefined)
})

test('a stray cell far out is refused by name, one that is only formatted is not', () => {
  const strayAt = (row: number, column: number, text: string | null) => {
    // The header, row - 2 empty rows and the stray row make exactly `row` rows, so the text lands
    // in the cell that the message names.
    const above = Array.from({ length: row - 2 }, () => [])
    return modelOf([['序号', '姓名'], ...above, [...Array(column - 1).fill(null), text]])
  }
  assert.throws(() => strayAt(65_000, 16_384, 'x'), /工作表“遗补”的内容一直到 XFD65000 单元格/)
  assert.throws(() => strayAt(5, 16_384, 'x'), /到 XFD5 单元格/)
  // Without text the far cell does not count and only the header row is left.
  assert.equal(strayAt(65_000, 16_384, null)?.cells.length, 1)
})
