/*
 * Checks the wording of file sizes and of the message after a restore, the latter by laying a few
 * counts over an all-zero result.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { formatFileSize } from '../../shared/file-size.ts'
import { restoreToast } from './data-safety-texts.ts'

test('file sizes', () => {
  // 1536 / 1024 is 1.5, and 1023 stays in bytes as the last value below one KB.
  assert.deepEqual([1023, 1536, 3 * 1024 ** 2].map(formatFileSize), ['1023 B', '1.5 KB', '3.0 MB'])
})

test('a restore is a success only when every row came back', () => {
  const none = { restoredRows: 0, conflictRows: 0, skippedRows: 0, failedRows: 0, messages: [] }
  const cases: [counts: object, kind: string][] = [
    [{ restoredRows: 2 }, 'success'],
    [{ restoredRows: 2, skippedRows: 1 }, 'warning'],
    [{ restoredRows: 2, failedRows: 1 }, 'warning'],
    [{ failedRows: 1 }, 'error'],
  ]
  for (const [counts, kind] of cases) assert.equal(restoreToast({ ...none, ...counts })[0], kind)
  // The spread gives four messages after an empty one; the empty one is dropped and the fourth is
  // cut off.
  assert.deepEqual(restoreToast({ ...none, conflictRows: 4, messages: ['', ...'甲乙丙丁'] }), [
    'warning',
    '已恢复 0 行，冲突 4 行，跳过 0 行，失败 0 行。甲；乙；丙',
  ])
})
