/*
 * Exercises the rules behind the invoice pages with plain data: subjects and summaries, saving a
 * form, notes, batch rows, duplicate hints and the record of a parse. A fixed day and a small list
 * of subjects are shared by the tests, none of which changes them. Table-driven cases keep input
 * and expected outcome side by side.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AccountSubject, TableRow } from '../reimbursement/tables.ts'
import { type BatchEntryRow, EMPTY_BATCH_ENTRY_ROW, validateBatchEntryRows } from './batch-entry.ts'
import {
  blankInvoiceRecord,
  prepareInvoiceRecord,
  withoutAmountNote,
  withoutBankTags,
} from './form-record.ts'
import type { InvoiceParseResult } from './parse.ts'
import { buildPendingParseState, recordOfParseResult, textOfParseDetail } from './parse-state.ts'
import { duplicateHintOf, riskLevelOf } from './soft-duplicates.ts'
import { changeSubject, subjectOptions } from './subjects.ts'
import { compareSources, readStoredTrace } from './trace.ts'

/**
 * Months count from 0 here, so this is 20 March 2024.
 */
const TODAY = new Date(2024, 2, 20)
/**
 * Ten subjects, of which only 甲 has a default summary; the others should fall back to 支付 and the
 * name.
 */
const subjects = [...'甲乙丙丁戊己庚辛壬癸'].map(
  (name, id) => ({ id, name, default_summary: name === '甲' ? '买甲' : null }) as AccountSubject,
)

test('a summary follows the subject unless the user wrote it', () => {
  // Blank text, the default of the old subject and its fallback all count as not written by the
  // user.
  const after = (summary: string) =>
    changeSubject(subjects, { subject: '甲', summary }, '乙').summary
  assert.deepEqual([' ', '买甲', '支付甲', '手写'].map(after), [
    '支付乙',
    '支付乙',
    '支付乙',
    '手写',
  ])
})

test('without common subjects the first eight are offered, and the chosen one', () => {
  // The label says 2, the ten subjects less the first eight, although 癸 is offered as the ninth
  // name.
  assert.deepEqual(subjectOptions(subjects, '癸', false), {
    names: [...'甲乙丙丁戊己庚辛癸'],
    moreLabel: '更多科目（2）',
  })
})

/**
 * The pattern is matched against the whole answer as JSON, so one table covers both stored
 * invoices and objections. 20240321 is the day after TODAY; coerceInvoiceDate drops the reason,
 * hence the general wording. In the fifth case payee and seller are both 张三, so reimburserOf finds
 * nobody who paid in advance.
 */
const formCases: [changes: TableRow, outcome: RegExp][] = [
  [{ pay_amount: 0.01 }, /"invoice_date":"2024-03-15"/],
  [{ pay_amount: 0 }, /支付金额必须大于零/],
  [{ invoice_date: '20240321' }, /开票日期认不出来/],
  [{ payee_type: 'advance', seller_name: '某店' }, /"reimburser_name":"张三"/],
  [{ payee_type: 'advance', seller_name: '张三' }, /个人垫付需要填写垫付人/],
  [{ verify_status: 'conflict' }, /"verify_status":"manual"/],
]
for (const [changes, outcome] of formCases)
  test(`saving a form with ${JSON.stringify(changes)}`, () => {
    const usual = { invoice_date: '20240315', payee_name: '张三', reimbursement_subject: '甲' }
    // The changes come last so that a case can override the usual values.
    const record = blankInvoiceRecord({ ...usual, pay_amount: 1, ...changes })
    assert.match(JSON.stringify(prepareInvoiceRecord(record, TODAY)), outcome)
  })

test('only the tags about the bank account leave the notes', () => {
  // Only the bracketed tag goes; the words after it stay, unlike the amount note below, which
  // loses its whole line.
  assert.equal(withoutBankTags('[银行账号缺失] 无账号\n[金额需核对]'), '无账号\n[金额需核对]')
})

test('the note of a doubtful amount goes whole, and no other', () => {
  assert.equal(
    withoutAmountNote('[金额需核对] 请改正\n[银行账号缺失] 无账号'),
    '[银行账号缺失] 无账号',
  )
})

test('rows of a batch entry are compared by number, and by date and amount', () => {
  const usual = { reimbursement_subject: '甲', summary: '买甲', invoice_date: '20240301' }
  // All rows share one date, so the amount decides whether two look alike. Row 4 matches row 1
  // despite the blank before its 7, and row 5 because 12.30 equals 12.3. The complaint falls on
  // the later row only; row 1 stays without an error.
  const cases: [Partial<BatchEntryRow>, string][] = [
    [{ amountText: '12.3', invoice_no: '7', savedId: 1 }, ''],
    [{ amountText: '1' }, ''],
    [{ amountText: '2' }, ''],
    [{ amountText: '3', invoice_no: ' 7' }, '发票号码与第 1 行重复'],
    [{ amountText: '12.30' }, '与第 1 行的开票日期和金额都相同，疑似同一张票录了两遍'],
    [{ amountText: '0.001' }, '金额必须大于零（冲销请在账务系统处理）'],
    [{ amountText: '1,250.5' }, ''],
    [{ amountText: '十' }, '请填写金额'],
  ]
  const rows = cases.map(([row]) => ({ ...EMPTY_BATCH_ENTRY_ROW, ...usual, ...row }))
  assert.deepEqual(
    validateBatchEntryRows(rows, TODAY),
    cases.map(([, error]) => error),
  )
})

test('a suspicion is weighed by the amount and names three matches', () => {
  // 99.99 and 999.99 lie just below round limits, and 1000 itself already ranks as high.
  const levels = [99.99, 999.99, 1000].map((pay_amount) => riskLevelOf({ pay_amount }).inList)
  assert.deepEqual(levels, ['提示', '中风险', '高风险'])
  // Only #4 is reimbursed. It is counted but not named, yet the expected text still speaks of
  // reimbursed invoices.
  const matches = [1, 2, 3, 4].map((id) => ({ id, status: id === 4 ? '已报销' : '待报销' }))
  assert.equal(duplicateHintOf(matches)?.text, '疑似与已报销的 #1、#2、#3 等 4 张 重复，请核对原件')
})

test('sources that disagree are marked, and markup in a value stays text', () => {
  // The seller's name contains a literal break tag, which must not turn into a line break when the
  // detail is read back.
  const fields = { totalAmount: '10.00', sellerName: '<br>店' }
  const result = {
    fields,
    results: [
      { source: 'qr', fields: { totalAmount: '11.00' }, errors: [] },
      { source: 'pdf', fields, errors: [] },
    ],
    mismatch: [{ field: 'totalAmount', values: [{ source: 'qr', value: '11.00' }] }],
  } as unknown as InvoiceParseResult
  const record = recordOfParseResult(result)
  const state = buildPendingParseState('发票.pdf', result, record)
  assert.deepEqual([state.parse_reason, record.mismatch_fields], ['字段冲突', '["total_amount"]'])
  assert.match(
    textOfParseDetail(state.parse_detail),
    /销方名称=<br>店\n字段冲突：价税合计 qr: 11.00$/,
  )
  // Reading the trace from the stored text tests writer and reader together. 11.00 is overruled
  // because 10.00 was merged.
  const trace = readStoredTrace(record.ocr_raw)
  assert.deepEqual(trace && compareSources(trace).map(({ overruled }) => overruled), [
    [],
    ['11.00'],
  ])
})
