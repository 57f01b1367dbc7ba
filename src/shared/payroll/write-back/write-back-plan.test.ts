/*
 * Checks the way from a salary workbook to row updates: small tables and workbook people are built
 * in memory, compared or planned, and the resulting reasons, counts and texts are asserted
 * literally. Several tests are generated from tables of cases, where each tuple holds the input
 * and the expected outcome. The planning tests cover which batch row takes an amount and when an
 * uncertain identity keeps a person out of the plan. The last ones feed arrears, taxes, deductions
 * and plans to computeActiveUpdates. Since the Chinese messages are compared word for word, a
 * change of wording in the code has to be repeated here.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  ID_CARDS,
  rowOf,
  tableOf,
  workbookPerson,
} from '../../../../tests/support/salary-tables.ts'
import type { IdentityOptions } from '../tables/identity-review.ts'
import type { SalaryRow } from '../tables/salary-people.ts'
import { compareSalaryRows, comparisonWarningGroups } from './table-comparison.ts'
import {
  ACTIVE_SALARY_COMPARE_FIELDS,
  compareActiveSalaryTable,
  mergeWriteBackPreviews,
  planActiveBackpayWriteBack,
} from './write-back-plan.ts'
import { summarizeWriteBackPlan } from './write-back-summary.ts'
import { computeActiveUpdates } from './write-back-updates.ts'

/**
 * The row ids that the tests expect follow the order of these arguments, beginning with 1.
 */
const activeOf = (...rows: Partial<SalaryRow>[]) => tableOf('在职工资', rows)

/**
 * A case without rowIds is one that must end in the manual list. In the fourth case 100 and 50 add
 * up to 150, which differs from 0, so both rows are cleared. In the last one the fallback batch
 * 002 matches neither 001 nor 003, and two rows leave no obvious choice.
 */
const batchChoices: [
  batches: Record<string, number>,
  amount: number,
  reason: string,
  rowIds?: number[],
][] = [
  [{ '001': 50, '002': 0 }, 80, '沿用该字段已有承载批次', [1]],
  [{ '001': 0, '002': 0 }, 80, '按该字段在一体化中的常用批次写入', [2]],
  [{ '001': 0 }, 80, '该人员只有一个批次行', [1]],
  [{ '001': 100, '002': 50 }, 0, '工资表为 0，清空该字段现有批次金额', [1, 2]],
  [{ '001': 100, '002': 50 }, 80, '该字段在多个批次都有金额，无法自动判断拆分方式'],
  [{ '001': 0, '003': 0 }, 80, '推断该字段常用批次为 002，但该人员没有对应批次行'],
]
for (const [batches, 交通费, reason, rowIds] of batchChoices)
  test(`the row that takes an amount: ${reason}`, () => {
    // Keys such as 001 are not array indexes because of the leading zero, so Object.entries keeps
    // them in the written order and the ids stay predictable.
    const rows = Object.entries(batches).map(([code, 交通费]) => rowOf('甲', code, { 交通费 }))
    const { changes, manual } = compareActiveSalaryTable(
      [workbookPerson('甲', { 交通费 })],
      activeOf(...rows),
    )
    // Joining both lists also proves that the amount was either planned or left to manual work,
    // not both.
    assert.deepEqual(
      [...changes, ...manual].map((item) => item.reason),
      [reason],
    )
    // For a manual case both sides are undefined: there is no first change and no rowIds.
    assert.deepEqual(
      changes[0]?.updates,
      rowIds?.map((id) => ({ id, value: 交通费 })),
    )
  })

// 乙 carries 交通费 in batch 001, which makes 001 the usual batch. That outweighs the fixed fallback
// of 002 for this field, and 甲 has no amount yet that would decide it.
test("a new amount goes into the batch that carries the field for the person's colleagues", () => {
  const active = activeOf(
    rowOf('甲', '001'),
    rowOf('甲', '002'),
    rowOf('乙', '001', { 交通费: 60 }),
  )
  const plan = compareActiveSalaryTable([workbookPerson('甲', { 交通费: 1080 })], active)
  const summary = summarizeWriteBackPlan(plan, { requiresConfirmation: false, applied: false })
  assert.deepEqual(summary.examples, [
    '在职工资 甲 交通费 0.00 -> 1,080.00（批次 001，按该字段在一体化中的常用批次写入）',
  ])
})

test('a name that is only written in another way is no difference, another name is', () => {
  // Only the name is replaced after the person is built, so the ID number still matches 甲 and the
  // name is all that can differ.
  const changesOf = (name: string) => {
    const person = { ...workbookPerson('甲', {}), name }
    const active = activeOf(rowOf('甲', '001', { 姓名: '买买提·艾力' }))
    return compareSalaryRows('公办在职', [person], active, ['姓名']).changed
  }
  assert.deepEqual(['买买提 • 艾力', '买买提·艾丽'].map(changesOf), [0, 1])
})

test('names that differ only in blanks block a match by name, even a confirmed one', () => {
  const active = activeOf(
    rowOf('甲', '001', { 姓名: '张 三' }),
    rowOf('乙', '001', { 姓名: '张三' }),
  )
  // The ID number of 丙 is not in the table, which leaves the name as the only way to a match, and
  // two table people share it once blanks are ignored.
  const people = [{ ...workbookPerson('丙', { 岗位工资: 1 }), name: '张三' }]
  // Both planners meet the same person and raise the same review; the expected count of 1 depends
  // on the merge removing the repetition.
  const plan = mergeWriteBackPreviews(
    ...[compareActiveSalaryTable, planActiveBackpayWriteBack].map((plan) =>
      plan(people, active, { allowIdentityFallback: true }),
    ),
  )
  const summary = summarizeWriteBackPlan(plan, { requiresConfirmation: false, applied: false })
  assert.deepEqual([summary.syncableCount, summary.identityBlockedCount], [0, 1])
  assert.deepEqual(summary.identityReviewExamples, [
    `在职工资 张三（工资表身份证 ${ID_CARDS.丙}） -> 未找到唯一本地人员：姓名重复，对应 ${ID_CARDS.甲}、${ID_CARDS.乙}，需先人工修正`,
  ])
})

const sameName = `姓名重复，对应 ${ID_CARDS.甲}、${ID_CARDS.丙}，需先人工修正`
/**
 * Each case adds a second workbook entry named 甲 that could be led to the same table person by
 * name, by alias or by an identical number.
 */
const rivals: [what: string, idCard: string, options: IdentityOptions, reason: string][] = [
  ['a newcomer of the same name', ID_CARDS.丙, { allowIdentityFallback: true }, sameName],
  [
    'an alias',
    ID_CARDS.丙,
    { confirmedIdentityAliases: new Map([[ID_CARDS.丙, ID_CARDS.甲]]) },
    sameName,
  ],
  ['a second row', ID_CARDS.甲, {}, '证件号码在工资表中重复，需先合并为一行'],
]
for (const [what, idCard, options, reason] of rivals)
  test(`${what} never overwrites a person whom the workbook has already`, () => {
    const people = [
      workbookPerson('甲', { 岗位工资: 3000 }),
      workbookPerson('甲', { 岗位工资: 1800 }, idCard),
    ]
    // The table already agrees with the first entry, so any change in the plan could only come
    // from the second entry with its 1800.
    const active = activeOf(rowOf('甲', '001', { 岗位工资: 3000 }))
    const plan = mergeWriteBackPreviews(compareActiveSalaryTable(people, active, options))
    assert.deepEqual(plan.changes, [])
    // Exactly one review is expected, and it must not be confirmable, so that a user cannot let
    // the second entry through.
    assert.deepEqual(
      plan.identityReviews.map((review) => [review.confirmable, review.reason]),
      [[false, reason]],
    )
  })

test('the comparison names who is new, gone and changed, but no 交通费 that the table lacks', () => {
  const active = activeOf(rowOf('甲', '001', { 岗位工资: 3000 }), rowOf('乙', '001'))
  // The numbers 0 to 59 keep the newcomers apart although they share one name. Sixty is chosen
  // above the limit of 50 lines so that the remainder line appears.
  const newcomers = Array.from({ length: 60 }, (_, index) => workbookPerson('丙', {}, `${index}`))
  const people = [workbookPerson('甲', { 岗位工资: 3100, 交通费: 80 }), ...newcomers]
  const comparison = compareSalaryRows('公办在职', people, active, ACTIVE_SALARY_COMPARE_FIELDS)
  const [summary, warning] = comparisonWarningGroups([comparison])
  const difference = '岗位工资 工资表=3,100.00 / 系统=3,000.00'
  assert.equal(summary.message, '公办在职 -> 在职工资：新增 60 人，减少 1 人，映射字段变化 1 人')
  assert.equal(
    warning.message,
    `公办在职与在职工资按身份证匹配存在找不到的人员（新增 60 人，减少 1 人，字段变化 1 人）。示例：甲：${difference}`,
  )
  // Index 0 is the heading and 1 to 50 are the listed newcomers, so the remainder line stands at
  // 51.
  assert.deepEqual(summary.lines.slice(51), [
    '其余 10 人未在悬浮窗口中展开',
    '减少 1 人（在职工资有，公办在职找不到）',
    `1. 乙 | 身份证号 ${ID_CARDS.乙}`,
    '字段变化 1 人',
    `1. 甲 | 身份证号 ${ID_CARDS.甲} | ${difference}`,
  ])
})

const { 甲, 乙, 丙 } = ID_CARDS
const insurance = { pension: 120, annuity: 0, medical: 0, unemployment: 0 }
/**
 * Confirmed arrears belong to one batch: these 120 count for the 001 row of 甲 and leave his 002
 * row without arrears.
 */
const arrears = [{ idCard: 甲, batchCode: '001', name: '甲', sourceRow: 1, amount: 120, insurance }]
const fromWorkbook = { recomputeBackpayInTaxCol: true }

// 甲's 补扣工资 is 150 in batch 001, of which 120 are arrears, and 40 in batch 002.
const withholdings: [what: string, input: object, after: number[]][] = [
  ['a tax', { taxes: { [甲]: 300 } }, [420, 0]],
  ['a tax file without him', { taxes: { [乙]: 300 } }, [150, 40]],
  ['no tax file', { clearTaxWhenMissing: true }, [120, 0]],
  ["the workbook's deduction", { ...fromWorkbook, deductions: { [甲]: 50 } }, [170, 0]],
  [
    'an alias for a number that the table has',
    { ...fromWorkbook, taxes: { [乙]: 9 }, deductions: { [乙]: 0 }, aliases: new Map([[乙, 甲]]) },
    [120, 0],
  ],
  [
    'an alias for somebody whom the workbook lacks',
    { ...fromWorkbook, taxes: { [丙]: 9 }, aliases: new Map([[丙, 甲]]) },
    [120, 0],
  ],
]
// The expected pair is 补扣工资 in batches 001 and 002. With a tax of 300, the first becomes 120 + 300
// = 420 and the second 0. A tax file that lacks him leaves 150 and 40 alone. In both alias cases
// the 9 must not reach 甲, so only his arrears of 120 remain.
for (const [what, input, after] of withholdings)
  test(`补扣工资 with ${what}`, () => {
    const own = [rowOf('甲', '001', { 补扣工资: 150 }), rowOf('甲', '002', { 补扣工资: 40 })]
    const { updates } = computeActiveUpdates(activeOf(...own, rowOf('乙', '001')), {
      arrears,
      ...input,
    })
    // An update holds only the fields that change, so an untouched 补扣工资 is read from the row as it
    // was. The slice cuts off 乙, whose row comes after the two of 甲.
    assert.deepEqual(
      updates.slice(0, 2).map(({ before, values }) => values.补扣工资 ?? before.补扣工资),
      after,
    )
  })

// The plan is made while the row is the only one for its person and batch. The later table adds a
// second row for the same batch, so the planned id still exists but is no longer current.
test("a plan for a person's older row is refused", () => {
  const { changes } = compareActiveSalaryTable(
    [workbookPerson('甲', { 岗位工资: 1 })],
    activeOf(rowOf('甲', '001')),
  )
  const later = activeOf(rowOf('甲', '001'), rowOf('甲', '001'))
  assert.throws(() => computeActiveUpdates(later, { arrears: [], changes }), /非当前有效工资行/)
})
