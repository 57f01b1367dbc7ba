/*
 * Checks the file log in four situations: a file that was moved, a folder in place of a file, a
 * file that is gone, and an error given by the caller.
 */
import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { insertOperationBatch } from './batches.ts'
import { logFileOperation } from './files.ts'

test('the log of a moved file says what lay where at that moment', async () => {
  // `await using` closes the business when the test ends, even after a failed assertion.
  await using business = await openBusiness()
  const { db, root } = business
  const batchId = insertOperationBatch(db, { kind: 'monthly-payroll.archive-month' })
  // Nothing is ever written to `filePath`; only the target exists, as after a finished move.
  const filePath = path.join(root, '凭证.xlsx')
  const targetPath = path.join(root, '归档.xlsx')
  writeFileSync(targetPath, 'abc')

  const move = { batchId, action: 'move-to-archive', filePath } as const
  logFileOperation(db, { ...move, targetPath, snapshotPath: targetPath, fileLabel: '生成文件' })
  logFileOperation(db, { ...move, snapshotPath: root })
  logFileOperation(db, move)
  logFileOperation(db, { ...move, error: new Error('文件仍被其他工资报账记录引用') })

  const logs = db.all('SELECT existed, file_size, sha256, error FROM file_operation_logs')
  // The text "abc" is 3 bytes long, and the hash is its well-known SHA-256.
  assert.deepEqual(Object.values(logs[0] ?? {}), [
    1,
    3,
    'ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad',
    null,
  ])
  assert.deepEqual([logs[1]?.existed, logs[1]?.error], [1, 'not-a-file'])
  assert.deepEqual([logs[2]?.existed, String(logs[2]?.error).startsWith('ENOENT')], [0, true])
  // `filePath` is missing here too, but the caller's error takes precedence over ENOENT.
  assert.equal(logs[3]?.error, '文件仍被其他工资报账记录引用')
})
