import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outcomeOf, type Reply } from './common/sending.ts'
import { assertRowsAccepted, isWorkComplete } from './payments/answers.ts'
import { readImportAnswer } from './voucher/answers.ts'

function outcomeAfter(judge: (reply: Reply) => unknown, answer: Reply['answer']) {
  try {
    judge({ status: 200, isHttpSuccess: true, text: JSON.stringify(answer), answer })
    return 'success'
  } catch (error) {
    return outcomeOf(error)
  }
}

test('an answer to the saving of payments', () => {
  const cases = [
    [{ message: '已接收' }, 'success'],
    [{ message: '保存未成功' }, 'unknown'],
    [{ status_code: '200', success: false }, 'unknown'],
    [{ status_code: 500, success: false }, 'failed'],
  ] as const
  for (const [answer, outcome] of cases)
    assert.equal(outcomeAfter(assertRowsAccepted, answer), outcome, JSON.stringify(answer))
  const progress = ['处理完成', '尚未完成', '没有全部完成']
  assert.deepEqual(
    progress.map((progress_text) => isWorkComplete({ progress_text })),
    [true, false, false],
  )
})

test('an answer to a voucher upload', () => {
  const cases = [
    [{}, 'success'],
    [{ reason: '新增数：3，数据读取校验失败条数：2' }, 'success'],
    [{ status_code: '200', data: { total: 0 } }, 'failed'],
    [{ status_code: '200', data: { total: 3, failCount: 1 } }, 'unknown'],
    [{ msg: '共 3 条，成功 2，失败 1' }, 'unknown'],
    [{ status_code: '0000', ok: false }, 'unknown'],
  ] as const
  for (const [answer, outcome] of cases)
    assert.equal(
      outcomeAfter((reply) => readImportAnswer(reply, 'T'), answer),
      outcome,
      JSON.stringify(answer),
    )
})
