/*
 * Supplies the check rules that a library starts with, and that an older one is topped up from.
 * Small builders fill in what rules of a kind share, and the list calls them with ids, names and
 * codes. The rules are plain data: nothing here judges a voucher. Only types are imported from the
 * module of the rule library, which itself imports this one, so no cycle arises at run time.
 */
import type { TargetSubject, VoucherCheckRule } from './check-rules.ts'

export const FIXED_ASSET_PREFIXES = ['160101', '160102', '160103', '160104', '160105', '160106']

/** Class 310, capital expenditure. */
const FIXED_ASSET_ECO_CODES = [1, 2, 3, 5, 6, 7, 8, 9, 10, 11, 12, 13, 19, 21, 22, 99].map((item) =>
  String(31000 + item),
)

/**
 * The caller gives the id, so the same rule can be made under another one. The lists are copied,
 * so that a change to one rule reaches neither the constants nor the next rule made.
 */
export function fixedAssetRule(id: string): VoucherCheckRule {
  return {
    id,
    type: 'fixed-asset-capital',
    name: '固定资产资本性支出',
    enabled: true,
    level: 'warn',
    fixedAssetPrefixes: [...FIXED_ASSET_PREFIXES],
    budgetExpensePrefixes: ['720'],
    allowedEcoCodes: [...FIXED_ASSET_ECO_CODES],
    suggestion: '应修改为310类资本性支出。',
  }
}

/**
 * Builds new objects at each call. The ids must stay as they are: a stored library is compared by
 * id when missing rules are added, and a renamed rule could come in a second time.
 */
export function builtInCheckRules(): VoucherCheckRule[] {
  return [
    performancePayRule('R-BANZHUREN-30107', '班主任经济分类', ['班主任']),
    performancePayRule('R-YANSHI-30107', '延时课后服务费经济分类', ['延时', '课后']),
    {
      id: 'R-YANSHI-SUBJECTS',
      type: 'keyword-subject-set',
      name: '延时课后服务费科目组合',
      enabled: true,
      level: 'warn',
      keywords: ['延时', '课后'],
      requiredSubjects: [
        { code: '500101', name: '业务活动费用-工资福利费用', direction: 'debit' },
        { code: '4609', name: '其他收入', direction: 'credit' },
        { code: '7201010103', name: '事业支出-基本支出-人员经费-其他资金支出', direction: 'debit' },
        { code: '66090502', name: '其他预算收入-其他预算收入-非专项资金收入', direction: 'credit' },
      ],
      expectedBudgetExpenseSubjectCode: '7201010103',
      expectedBudgetRevenueSubjectCode: '66090502',
      suggestion: '应按图片中的四条分录科目调整。',
    },
    fixedAssetRule('R-FIXED-ASSET-310'),
    equation(
      'R-BALANCE-FISCAL-EXPENSE',
      '余额表财政拨款支出勾稽',
      ['400101', '一般公共预算财政拨款'],
      FISCAL_EXPENSES,
      '400101 一般公共预算财政拨款本期贷方发生应等于 7201010101 与 7201010201 财政拨款支出本期借方发生合计。',
    ),
    equation(
      'R-BALANCE-BUDGET-FISCAL',
      '余额表财政拨款预算收入勾稽',
      ['6001', '财政拨款预算收入'],
      FISCAL_EXPENSES,
      '6001 财政拨款预算收入本期贷方发生应等于 7201010101 与 7201010201 财政拨款支出本期借方发生合计。',
    ),
    equation(
      'R-BALANCE-OTHER-INCOME',
      '余额表其他收入支出勾稽',
      ['4609', '其他收入'],
      [['7201010103', '其他资金支出']],
      '4609 其他收入本期贷方发生应等于 7201010103 其他资金支出本期借方发生。',
    ),
  ]
}

type Subject = [code: string, name: string]

/**
 * Both codes bear the same name and are told apart by code alone. As targets of one equation,
 * their debits count together.
 */
const FISCAL_EXPENSES: Subject[] = [
  ['7201010101', '财政拨款支出'],
  ['7201010201', '财政拨款支出'],
]

function performancePayRule(id: string, name: string, keywords: string[]): VoucherCheckRule {
  return {
    id,
    type: 'keyword-eco',
    name,
    enabled: true,
    level: 'warn',
    keywords,
    expectedEcoCode: '30107',
    expectedEcoName: '绩效工资',
    suggestion: '应修改为30107 绩效工资。',
  }
}

/** The month's credit of an income equals the month's debits of its expenses. */
function equation(
  id: string,
  name: string,
  [sourceCode, sourceName]: Subject,
  expenses: Subject[],
  suggestion: string,
): VoucherCheckRule {
  // With 4609 as source and 7201010103 as the one expense, the rule sets the credit of the first
  // against the debit of the second.
  return {
    id,
    type: 'balance-equation',
    name,
    enabled: true,
    level: 'error',
    sourceCode,
    sourceName,
    sourceFields: ['credit'],
    targetSubjects: expenses.map(([code, name]): TargetSubject => ({ code, name, field: 'debit' })),
    suggestion,
  }
}
