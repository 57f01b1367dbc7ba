/*
 * Covers what decides whether a back-pay file may be uploaded, namely the row keys and the month's
 * push history, and separately how a salary sheet's batch code is read.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildBackpayRowKey } from '../outputs/backpay.ts'
import type { PushFileResult } from './push.ts'
import { type BackpayPushHistory, explainBackpayPushBlock, readBatchCodes } from './push-files.ts'

test('a row has one key, however it is written', () => {
  const row = ['999999 19900101001x', '03', '甲', ' 事业', 2024]
  assert.equal(buildBackpayRowKey(row), '99999919900101001X|2024|3|事业')
  // Without an ID card there is no key, and the block check skips empty keys.
  assert.equal(buildBackpayRowKey(row.with(0, ' ')), '')
})

/**
 * Six keys, one more than a message names, so that the shortened list is tried as well.
 */
const rowKeys = [...'ABCDEF'].map((idCard) => `${idCard}|2025|3|事业`)
const result = (
  outcome: PushFileResult['outcome'],
  count: number,
  kind: PushFileResult['kind'] = 'backpay',
) => ({ kind, outcome, rowKeys: rowKeys.slice(0, count), fileName: '', at: '' })

/**
 * In the doubtful case A is both unknown and successful and B only successful: two rows, one of
 * them in doubt. The restore is given as local midnight, so the date reads the same in any time
 * zone.
 */
const blocks: [what: string, history: Partial<BackpayPushHistory>, reason: RegExp][] = [
  [
    'failed and salary uploads',
    { periodResults: [result('failed', 6), result('success', 6, 'salary')] },
    /^$/,
  ],
  [
    'a success',
    { periodResults: [result('success', 6, 'retired-backpay')] },
    /6 行补发（A、B、C、D、E 等）.*已上传成功过/,
  ],
  [
    'a doubt and then a success',
    { periodResults: [result('unknown', 1), result('success', 2)] },
    /2 行补发（A、B）.*其中 1 行上次/,
  ],
  [
    'a restore in the month',
    { forgottenAt: new Date(2025, 2, 1).toISOString() },
    /^本机在 2025-03-01 恢复过/,
  ],
  ['a push without records', { legacyPushedWithoutRecords: true }, /升级前已经推送过/],
]
for (const [what, history, reason] of blocks)
  test(`back pay after ${what}`, () => {
    const clean = { periodResults: [], legacyPushedWithoutRecords: false }
    assert.match(explainBackpayPushBlock({ ...clean, ...history, rowKeys }) ?? '', reason)
  })

/**
 * Codes in the rows come before the sheet name, and the name before the default. A name such as
 * 001-002 claims 002, so rows with 001 contradict it and leave no code.
 */
const batches: [sheet: string, inRows: string[], byDefault?: string, batchCode?: string][] = [
  ['002', ['001', '001'], undefined, '001'],
  ['001', ['001', '002'], '001', undefined],
  ['001-002', ['002'], '001', '002'],
  ['001-002', ['001'], '001', undefined],
  ['001-002', [''], '001', '002'],
  ['002', [''], '001', '001'],
  ['005', [''], undefined, undefined],
]
for (const [name, inRows, byDefault, batchCode] of batches)
  test(`the batch of sheet ${name} that holds "${inRows}"`, () => {
    // The heading is found despite its star and blank.
    const aoa = ['*工资批次 编码', ...inRows].map((cell) => ['', cell])
    assert.equal(readBatchCodes({ name, aoa }, byDefault).batchCode, batchCode)
  })
