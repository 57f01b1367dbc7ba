/*
 * Pins how two cells become a period, how December steps into the next year and how the months of
 * an import file are judged. The two tables register one test per entry, and an entry leaves out
 * trailing members that are undefined.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  classifyImportFilePeriod,
  nextPeriodAfterDate,
  type Period,
  parsePeriodParts,
  readExactPeriod,
} from './periods.ts'

/**
 * 2025年 with 03月 passes the loose reader alone, since Number cannot read the written units.
 */
const cells: [year: unknown, month: unknown, loose?: Period, exact?: Period][] = [
  ['2025年', '03月', { year: 2025, month: 3 }],
  [2025, ' 12 ', { year: 2025, month: 12 }, { year: 2025, month: 12 }],
  ['2025', '13'],
  [null, 3],
  [2025, ''],
]
for (const [year, month, loose, exact] of cells)
  test(`the period of ${year} and ${month}`, () => {
    assert.deepEqual(parsePeriodParts(year, month), loose)
    assert.deepEqual(readExactPeriod(year, month), exact)
  })

test('December is followed by January', () =>
  assert.deepEqual(nextPeriodAfterDate(new Date(2025, 11, 31)), { year: 2026, month: 1 }))

const march = { year: 2025, month: 3 }
const april = { year: 2025, month: 4 }
const may = { year: 2025, month: 5 }
/**
 * April serves as the upper bound: May lies beyond it, while April itself is still ok.
 */
const files: [status: string, periods: Period[], tableMax?: Period][] = [
  ['no-period', []],
  ['multi-period', [march, april]],
  ['future', [may]],
  ['stale', [march], april],
  ['ok', [april], april],
  ['ok', [march]],
]
for (const [status, periods, tableMax] of files)
  test(`a file of ${periods.length} months is ${status}`, () =>
    assert.equal(classifyImportFilePeriod(periods, tableMax, april).status, status))
