/** Which quotas pay which salary item of batch 001, and what must agree before any of them does. */

import { formatMoneyZh as money, sumMoney } from '../../../../shared/money.ts'
import type { LocalSalarySummary } from '../../../../shared/portal/local-summary.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { amountsAgree, cents, minus } from './amounts.ts'
import {
  type Allocation,
  buildPersonnelExpenseMixAllocations,
  type Fallback,
  type Mix,
  pickPersonnelExpenseFallback,
  pickQuotaByRequirement,
  type Quota,
  type Requirement,
} from './pickers.ts'

export interface SalaryItem {
  name: string
  typeText: string
  /** What is not matched yet. */
  amount: number
}

/** Apart from their amounts. */
export function isAlike(a: SalaryItem, b: SalaryItem): boolean {
  return a.name === b.name && a.typeText === b.typeText
}

/**
 * Either complete or a reason: an item is never planned in part. Callers tell the two apart by
 * `reason`.
 */
export type Plan = { allocations: Allocation[]; reason?: undefined } | { reason: string }

/** A share of an item, with the way to its quotas. */
interface Share {
  /**
   * A share of 0 is allowed and is skipped in the planning.
   */
  amount: number
  /**
   * Receives the balances as the shares before it have left them.
   */
  pick(quotas: readonly Quota[], amount: number): Allocation | Allocation[] | undefined
  /**
   * buildAllocations adds the amount to this text.
   */
  failure: string
}

/**
 * As `required`, both words must occur in a row; as `rejected`, one of them is enough to exclude
 * it.
 */
const RETIRED_WORDS = ['30302', '退休费']
const LIVING_WORDS = ['30305', '生活补助', '生活补贴']
const NO_FALLBACK_EITHER = '余额不足/未找到/余额读取失败，人员经费兜底范围也不足或不可用'
const NO_MIX = '及其他可混用人员经费余额不足、未找到或余额读取失败'
const NO_RETIRED_QUOTA = '30302 退休费余额不足、未找到或余额读取失败，不能混用其他条目'

/**
 * The fallback gets its turn only when no row both meets the requirement and covers the amount.
 */
const oneRow =
  (requirement: Requirement, fallback?: Fallback): Share['pick'] =>
  (quotas, amount) =>
    pickQuotaByRequirement(quotas, amount, requirement) ??
    (fallback && pickPersonnelExpenseFallback(quotas, amount, fallback))
/**
 * Rows for retirement pay are kept out of every mix, whatever balance they have.
 */
const mixed =
  (mix: Omit<Mix, 'rejected'>): Share['pick'] =>
  (quotas, amount) =>
    buildPersonnelExpenseMixAllocations(quotas, amount, { ...mix, rejected: RETIRED_WORDS })

/**
 * Has no fallback on purpose of the rule: retirement money comes from a 30302 row or the item
 * stops, as its failure text says.
 */
const retiredFee = oneRow({
  label: '30302 退休费',
  required: RETIRED_WORDS,
  preferred: RETIRED_WORDS,
  avoided: [...LIVING_WORDS, '50901', '30301', '基本工资', '30102', '津贴补贴'],
})
/**
 * If 30305 cannot pay, its rows are rejected in the fallback as well. Among the personnel rows
 * 30101 then leads with 5 + 11 = 16 points, ahead of 30102 with 15 and 30107 with 12.
 */
const livingSubsidy = oneRow(
  { label: '30305 生活补助', required: ['30305'], preferred: LIVING_WORDS, avoided: RETIRED_WORDS },
  { preferred: ['30101', '30107', '30102'], rejected: [...RETIRED_WORDS, ...LIVING_WORDS] },
)
const careerHousing = oneRow(
  {
    label: '30102 事业人员提租补贴',
    required: ['30102', '事业人员提租补贴'],
    preferred: ['30102', '事业人员提租补贴', '住房补贴', '提租'],
    avoided: ['退休费', ...LIVING_WORDS],
  },
  { preferred: ['30102', '30101', '30107'], rejected: [...RETIRED_WORDS, ...LIVING_WORDS] },
)
/**
 * The rows for 提租补贴 carry the code 30102 too, so they have to be excluded by their words.
 */
const NOT_ALLOWANCE_WORDS = ['事业人员提租补贴', '退休费', ...LIVING_WORDS]
const careerAllowance = oneRow(
  {
    label: '30102 事业人员工资',
    required: ['30102', '事业人员工资'],
    preferred: ['30102', '事业人员工资', '津贴补贴'],
    avoided: NOT_ALLOWANCE_WORDS,
  },
  { preferred: ['30102', '30101', '30107'], rejected: NOT_ALLOWANCE_WORDS },
)
const BASIC_SALARY = { code: '30101', label: '30101 基本工资', preferred: ['30101', '基本工资'] }
/**
 * The suffix sets this share apart from the others, so mergeAllocations does not join them when
 * they fall back on the same row.
 */
const performancePay = mixed({
  code: '30107',
  label: '30107 绩效工资',
  preferred: ['30107', '绩效工资', '基础性绩效', '基础性绩效工资'],
  suffix: '（岗位津贴+生活补贴）',
})

/**
 * Both patterns are tested on texts without blanks, and both must match.
 */
interface Rule {
  type: RegExp
  name: RegExp
  title: string
  /** When the local figures could not be read; their message follows. */
  unread(message: string): string
  /** The shares, which together must be the item's amount; or why there are none. */
  share(local: LocalSalarySummary, amount: number): Share[] | string
}

const RETIRED = /退休/
/**
 * 退休 or 离休 anywhere in the type rules it out. 事业离休 therefore fits neither this pattern nor
 * RETIRED, and such an item is stopped for want of a rule.
 */
const CAREER = /^(?!.*[退离]休).*事业/
const HOUSING = /住房补贴|提租补贴|住房提租/

/** The first that fits counts. */
const RULES: Rule[] = [
  {
    type: RETIRED,
    name: /退休费/,
    title: '事业退休/退休费实发',
    unread: (message) => `本地工资数据读取失败，无法拆分“事业退休/退休费实发”：${message}`,
    // Both amounts come from the local figures alone; buildAllocations then holds their sum
    // against the item. With 2000 and 3000 the page must show 5000.
    share: (local) => [
      {
        amount: atLeastZero(local.retiredBackpayTotal),
        pick: retiredFee,
        failure: NO_RETIRED_QUOTA,
      },
      {
        amount: atLeastZero(local.otherActualPayTotal),
        pick: livingSubsidy,
        failure: `其他工资实发合计无法匹配：30305 ${NO_FALLBACK_EITHER}`,
      },
    ],
  },
  wholeItem(RETIRED, HOUSING, '事业退休/住房补贴', (local) => [local.retiredHousingTotal], {
    pick: retiredFee,
    failure: `退休住房补贴无法匹配：${NO_RETIRED_QUOTA}`,
  }),
  {
    type: CAREER,
    name: /基本工资/,
    title: '事业/基本工资实发',
    unread: (message) =>
      `本地工资数据读取失败，无法拆分“事业/基本工资实发”，已停止自动匹配${message && `。本地读取提示：${message}`}`,
    share: shareBasicSalary,
  },
  wholeItem(CAREER, HOUSING, '事业/住房补贴', (local) => [local.activeHousingTotal], {
    pick: careerHousing,
    failure: `事业住房补贴无法匹配：30102 事业人员提租补贴${NO_FALLBACK_EITHER}`,
  }),
  wholeItem(
    CAREER,
    /津贴?补贴/,
    '事业/津贴补贴实发',
    (local) => [local.activeAllowanceTotal, local.activeTraffic001Total ?? 0],
    {
      pick: careerAllowance,
      failure: `事业津贴补贴无法匹配：30102 事业人员工资${NO_FALLBACK_EITHER}`,
    },
    (local) =>
      `（本地构成：教龄津贴 ${money(local.activeAllowanceTotal)} + 001批次交通费 ${money(local.activeTraffic001Total ?? 0)}）`,
  ),
]

/**
 * Each share is planned against what the shares before it leave of the balances. `earlier` are the
 * run's items before this one.
 */
export function buildAllocations(
  item: SalaryItem,
  quotas: readonly Quota[],
  local: LocalSalarySummary,
  earlier: readonly SalaryItem[] = [],
): Plan {
  // An unknown item gets a reason and no guess, which stops the run.
  const rule = ruleOf(item)
  if (!rule)
    return {
      reason: `此工资项没有配置明确额度匹配规则，已停止，避免误匹配：${item.name}，金额：${money(item.amount)}`,
    }
  if (!local.ok) return { reason: rule.unread(local.message ?? '') }
  // Of two items with basic salaries, the first has taken the performance pay of the whole unit.
  const isTaken = earlier.some((each) => ruleOf(each) === rule)
  // When nothing is taken this is false, and spreading false adds nothing, so the local figures
  // stay as they are.
  const taken = isTaken && { activeBasicPerformanceTotal: 0, activeOtherOneTotal: 0 }
  const shares = rule.share({ ...local, ...taken }, item.amount)
  if (typeof shares === 'string') return { reason: shares }
  const total = sumMoney(shares.map(({ amount }) => amount))
  // The shares have to add up to the page's amount before any quota is looked at.
  if (!amountsAgree(item.amount, total))
    return { reason: amountMismatchReason(rule.title, item.amount, total) }

  // The copies take the deductions, so the caller's quotas keep their balances. All shares draw on
  // the same copies, which lets mergeAllocations recognise a row by identity.
  const left = quotas.map((quota) => ({ ...quota }))
  const allocations: Allocation[] = []
  for (const { amount, pick, failure } of shares.filter(({ amount }) => amount > 0)) {
    const picked = pick(left, amount)
    if (!picked) return { reason: `${failure}。金额：${money(amount)}` }
    // A pick is one allocation or a list. Taking it off the balance at once keeps two shares from
    // spending the same money: after 1000 from 5500, the next share finds 4500.
    for (const { quota, amount } of [picked].flat())
      quota.available = minus(quota.available, amount)
    allocations.push(...[picked].flat())
  }
  return { allocations }
}

/**
 * The order of RULES matters where an item fits more than one of them.
 */
function ruleOf({ typeText, name }: SalaryItem): Rule | undefined {
  const [typed, named] = [typeText, name].map(withoutBlanks)
  return RULES.find((rule) => rule.type.test(typed) && rule.name.test(named))
}

/** An item that one row pays, with the page's own amount. */
function wholeItem(
  type: RegExp,
  name: RegExp,
  title: string,
  localParts: (local: LocalSalarySummary) => number[],
  share: Omit<Share, 'amount'>,
  makeUp: (local: LocalSalarySummary) => string = () => '',
): Rule {
  return {
    type,
    name,
    title,
    unread: (message) => `本地工资数据读取失败，无法校验“${title}”：${message}`,
    share(local, amount) {
      const total = sumMoney(localParts(local))
      // The page's amount is used, not the local one: 700.01 against 700.00 still agrees, and then
      // 700.01 is paid, so that no cent stays unmatched.
      if (amountsAgree(amount, total)) return [{ ...share, amount }]
      return amountMismatchReason(title, amount, total) + makeUp(local)
    },
  }
}

/**
 * Splits the item into performance pay, 其他一 and the rest. From 10,000 with 4000 and 1000 the rest
 * is 5000. Negative local figures count as 0.
 */
function shareBasicSalary(local: LocalSalarySummary, amount: number): Share[] | string {
  const performance = atLeastZero(local.activeBasicPerformanceTotal)
  const otherOne = atLeastZero(local.activeOtherOneTotal)
  const rest = minus(amount, performance + otherOne)
  // One cent too much is put up with, and the rest then becomes 0. From two cents on, the local
  // figures do not belong to this item.
  if (cents(rest) < -1)
    return `事业基本工资拆分金额大于当前“基本工资实发”，停止匹配。当前：${money(amount)}，岗位津贴+生活补贴：${money(performance)}，其他一：${money(otherOne)}`
  // The order decides who draws first: 其他一 and the rest both prefer 30101, and the rest gets what
  // is left there.
  return [
    {
      amount: performance,
      pick: performancePay,
      failure: `事业基本工资中的岗位津贴+生活补贴无法匹配：30107 绩效工资${NO_MIX}`,
    },
    {
      amount: otherOne,
      pick: mixed({ ...BASIC_SALARY, suffix: '（其他一）' }),
      failure: `事业基本工资中的其他一无法匹配：30101 基本工资${NO_MIX}`,
    },
    {
      amount: atLeastZero(rest),
      pick: mixed(BASIC_SALARY),
      failure: `事业基本工资剩余金额无法匹配：30101 基本工资${NO_MIX}`,
    },
  ]
}

function amountMismatchReason(title: string, shown: number, local: number): string {
  // The difference is the page less the local sum, so it is negative when the page shows too
  // little.
  return `${title}金额不一致，已停止自动匹配。网页金额：${money(shown)}，本地明细合计：${money(local)}，差额：${money(minus(shown, local))}`
}

function atLeastZero(amount: number): number {
  return Math.max(cents(amount), 0) / 100
}
