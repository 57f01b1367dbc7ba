import assert from 'node:assert/strict'
import { test } from 'node:test'
import { outcomeOf, type Reply, UnknownOutcomeError } from './common/sending.ts'
import { speakAgainst } from './common/telling.ts'
import { assertRowsAccepted, isWorkComplete } from './payments/answers.ts'
import { chooseBatch, discoverBatch } from './salary-import/target.ts'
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
    [{ status_code: 500, reason: '余额不足' }, 'failed'],
    [{ status_code: 500, reason: '系统异常：Read timed out' }, 'unknown'],
    [{ status_code: '200', message: '成功 1 条，失败 1 条' }, 'unknown'],
    [{ status_code: '200', message: '成功 2 条，失败 0 条' }, 'success'],
  ] as const
  for (const [answer, outcome] of cases)
    assert.equal(outcomeAfter(assertRowsAccepted, answer), outcome, JSON.stringify(answer))
  const progress = ['处理完成', '尚未完成', '没有全部完成']
  assert.deepEqual(
    progress.map((progress_text) => isWorkComplete({ progress_text })),
    [true, false, false],
  )
  assert.equal(
    isWorkComplete({ progress_value: '5%', progress_text: '成功 0 条，失败 0 条' }),
    false,
  )
  for (const answer of [
    { progress_value: '100%', progress_text: '处理失败：收款账号有误' },
    { progress_text: '导入完成：成功 0 条，失败 1 条' },
  ])
    assert.throws(() => isWorkComplete(answer), UnknownOutcomeError)
})

test('a salary file goes into an open batch alone', async (t) => {
  const batch = (id: string, code: string, isEnded = false) => ({ id, code, isEnded })
  const [ended, first, second] = [batch('7', '001', true), batch('8', '001'), batch('9', '002')]
  assert.equal(chooseBatch([ended, first, second], '001'), first)
  assert.equal(chooseBatch([ended, second], ''), second)
  assert.throws(() => chooseBatch([ended], '001'), /没有未结束的工资批次/)
  assert.throws(() => chooseBatch([ended, second], '001'), /未找到编码为 001 的未结束工资批次/)

  const data = [
    { salbatch_id: '7', code: '001', is_end: 1 },
    { salbatch_id: '8', code: '001' },
  ]
  t.mock.method(globalThis, 'fetch', async () => Response.json({ data }))
  assert.equal(await discoverBatch({ agency_id: '1' }, '001', { status: () => {} }), '8')
})

test('an answer to a voucher upload', () => {
  const cases = [
    [{}, 'success'],
    [{ reason: '新增数：3，数据读取校验失败条数：2' }, 'success'],
    [{ status_code: '200', data: { total: 0 } }, 'failed'],
    [{ status_code: '200', success: true, reason: '导入成功', data: { total: 0 } }, 'failed'],
    [{ status_code: '200', data: { total: 3, failCount: 1 } }, 'unknown'],
    [{ msg: '共 3 条，成功 2，失败 1' }, 'unknown'],
    [{ msg: '共<b>3</b>条，成功<b>3</b>条，校验失败条数：<b>1</b>' }, 'success'],
    [{ status_code: '0000', ok: false }, 'unknown'],
    [{ code: 504, message: '服务调用超时' }, 'unknown'],
    [{ status_code: '500', reason: '余额不足' }, 'failed'],
    [{ status_code: '500', reason: '获取导入模板失败：成功 3 条' }, 'unknown'],
  ] as const
  for (const [answer, outcome] of cases)
    assert.equal(
      outcomeAfter((reply) => readImportAnswer(reply, 'T'), answer),
      outcome,
      JSON.stringify(answer),
    )
})

test('the portal’s words put a success or a refusal in doubt', () => {
  const cases: [words: string, doubts: string][] = [
    ['', ''],
    ['系统忙', ''],
    ['导入 4 人', 'refusal'],
    ['处理完成', 'refusal'],
    ['已接收，请等待处理完成', 'refusal'],
    ['总数：7，成功数：7，失败数：0', 'refusal'],
    ['4 条成功，0 条失败，没有错误，失败原因：无', 'refusal'],
    ['新增 0 条，更新 12 条', 'refusal'],
    ['成功个数：4，失败个数：0，失败金额：0.00', 'refusal'],
    ['4 条数据导入成功，0 条数据导入失败', 'refusal'],
    ['导入成功，如有错误请删除后重新导入', 'refusal'],
    ['{"successCount":4,"errorCount":0,"errorList":[]}', 'refusal'],
    ['登录超时，请重新登录', 'success'],
    ['余额不足', 'success'],
    ['请先完成上月月结，不能导入 2025 年 3 月工资', ''],
    ['处理失败：收款账号有误', 'success'],
    ['导入未成功', 'success'],
    ['有 35 条数据未能导入', 'success'],
    ['4 人导入成功，0 人无法导入', 'refusal'],
    ['成功 0 条，失败 4 条', 'success'],
    ['导入 0 人', 'success'],
    ['成功 3 条，失败 1 条', 'success refusal'],
    ['成功 1 条，未导入 3 条', 'success refusal'],
    ['第 2 行有误，其余已导入', 'success refusal'],
    ["成功12条，失败<font color='red'>0</font>条", 'refusal'],
    ["成功12条，失败<font color='red'>1</font>条", 'success refusal'],
    ['成功导入【0】条', 'success'],
    ['期间已结账，不允许导入', 'success'],
    ['收款账号不能为空', 'success'],
    ['会话已失效，请重新登录', 'success'],
    ['成功导入【12】条，空摘要不允许保留，已改为默认值', 'refusal'],
    ['已送审', ''],
    ['服务调用超时', 'success refusal'],
    ['系统异常：Read timed out', 'success refusal'],
  ]
  const doubtsOf = (words: string) =>
    (['success', 'refusal'] as const).filter((verdict) => speakAgainst(verdict, words)).join(' ')
  assert.deepEqual(
    cases.map(([words]) => [words, doubtsOf(words)]),
    cases,
  )
})
