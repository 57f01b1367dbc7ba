/*
 * Checks the path from loose input to stored rows and totals: the net-pay rules, the refusals
 * while parsing, and the merging of an import into an existing month. The refusal and merge cases
 * start from blank ledger rows and state only what differs.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { parseTemporaryPayrollRows } from './checks.ts'
import { blankLedgerRow } from './fields.ts'
import { mergeImportedTemporaryRows } from './people.ts'
import { summarizeTemporaryPayrollLedger } from './totals.ts'

const person = (rowIndex: number, name: string, idCard = '') => ({
  ...blankLedgerRow(rowIndex),
  name,
  idCard,
})

test('an amount after insurance loses only the tax and a housing fund still to deduct', () => {
  // All cases start from 500 less 10 tax. Housing of 20 comes off only for false, giving 470; with
  // null it is not deducted and net pay is marked incomplete, unless housing is 0 and the answer
  // makes no difference.
  const cases: [included: boolean | null, housing: number, net: number, isComplete: boolean][] = [
    [false, 20, 470, true],
    [true, 20, 490, true],
    [null, 20, 490, false],
    [null, 0, 490, true],
  ]
  for (const [netHousingIncluded, housing, net, isComplete] of cases) {
    const rows = parseTemporaryPayrollRows([
      {
        rowIndex: 1,
        name: '李四',
        preTaxNetPay: 500,
        netHousingIncluded,
        personalInsurance: { housing, 'pension-enterprise': 80 },
        otherDeductions: { personalTax: 10 },
      },
    ])
    const { netPay, complete, personalByItem } = summarizeTemporaryPayrollLedger(rows)
    // The pension of 80 stays in the breakdown though it is not deducted from net pay.
    assert.deepEqual(
      [netPay, complete.netPay, personalByItem['pension-enterprise']],
      [net, isComplete, 80],
    )
  }
})

test('rows that cannot be stored are refused with their reason', () => {
  const cases: [change: object, refusal: RegExp][] = [
    [{ rowIndex: 1 }, /第 2 行的行标识无效或重复/],
    [{ name: ' ' }, /第 2 行不能保存：姓名必填/],
    [{ idCard: ' 1x' }, /同月证件号码重复：1X/],
    [{ earnings: { basicSalary: '3000' } }, /earnings.basicSalary 金额必须是有限的非负数字/],
    [{ earnings: { toString: 1 } }, /不适用的金额字段/],
    [{ preTaxNetPay: Number.NaN }, /扣险后税前金额必须是非负数字/],
    [
      { coverage: { pension: false }, personalInsurance: { 'pension-enterprise': 80 } },
      /「企业职工基本养老保险」标记为未参保，却填了金额 80/,
    ],
  ]
  // Each change is laid over the second row, so the refusal comes from that change; ' 1x' collides
  // with the first row's 1X once trimmed and upper-cased.
  for (const [change, refusal] of cases)
    assert.throws(
      () => parseTemporaryPayrollRows([person(1, '甲', '1X'), { ...person(2, '乙'), ...change }]),
      refusal,
    )
})

test('a merge keeps what is not stated, and never guesses who is meant', () => {
  const existing = [{ ...person(4, '甲', '1'), bankName: '农商行' }, person(7, '乙')]
  const merged = mergeImportedTemporaryRows(existing, [
    person(1, '丙', '3'),
    person(2, '甲改', '1'),
  ])
  // ID card 1 matches row 4, which takes the new name and keeps its bank. Row 7 is absent from the
  // import and stays, and the new person gets 8, after the highest existing index, not the
  // imported 1.
  assert.deepEqual(
    merged.map(({ rowIndex, name, bankName }) => `${rowIndex}${name}${bankName}`),
    ['4甲改农商行', '7乙', '8丙'],
  )
  // The name matches in both cases, but just one of the two rows has an ID card.
  for (const unclear of [person(1, '乙', '2'), person(1, '甲')])
    assert.throws(() => mergeImportedTemporaryRows(existing, [unclear]), /人员身份不明确/)
})
