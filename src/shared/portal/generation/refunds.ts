/*
 * Takes refunds out of a list of bills, together with the payment each one reverses. Bills are
 * first split by their text and amounts; then each refund is held against the payments still left,
 * by opposite amount and by what both name as payee, project, unit and classifications. A payment
 * goes only when it is the sole candidate, so a doubtful refund costs no payment. The counts kept
 * on the way are what the closing line of text is made from.
 */
import { parseNumberLoose } from '../../money.ts'
import { withoutBlanks } from '../../text.ts'
import { differ, firstCode, firstValue, HALF_CENT, type PortalRow } from '../fields.ts'
import { billField } from './bills.ts'

const FEWEST_SHARED_IDENTITIES = 3

const AMOUNT_KEYS = keys(`
  pay_refund_amount payRefundAmount pay_refund_amt payRefundAmt pay_money payMoney pay_amt payAmt
  pay_amount payAmount amount amt sum_money sumMoney budget_money budgetMoney realAmt real_amt
  apply_amount applyAmount bill_money billMoney use_money useMoney money`)

/** What a refund has in common with its payment: a code, or failing that a name. */
const IDENTITIES = [
  { code: 'payee_acct_no payeeAcctNo payee_account payeeAccount rec_acct_no recAcctNo' },
  { name: 'hold_s1 payee_acct_name payeeAcctName payee_name payeeName payee_acct_name_name' },
  {
    name: 'budget_project budgetProject pro_name proName dep_pro_name depProName project_name projectName',
  },
  {
    code: 'agency_code agencyCode budget_unit_code budgetUnitCode',
    name: 'agency_name agencyName budget_unit_name budgetUnitName budget_unit budgetUnit',
  },
  {
    code: 'gov_exp_eco_code gov_bgt_eco_code gov_exp_eco_defCode gov_economic_code govEconomicCode',
    name: 'gov_exp_eco_name gov_bgt_eco_name gov_exp_eco_code_name gov_economic_name govEconomicName',
  },
  {
    code: 'exp_eco_code dep_bgt_eco_code exp_eco_defCode dept_economic_code deptEconomicCode',
    name: 'exp_eco_name dep_bgt_eco_name exp_eco_code_name dept_economic_name deptEconomicName',
  },
].map(({ code, name }) => ({ code: keys(code), name: keys(name) }))

/**
 * The last three add up to the first, as each refund ends as matched, unmatched or ambiguous.
 */
export interface RefundCounts {
  refundExcludedCount: number
  directPaymentExcludedCount: number
  refundUnmatchedCount: number
  refundAmbiguousCount: number
}

/** Leaves out every refund, and with it the payment that it reverses, if there is just one. */
export function filterRefundPaymentRows(bills: readonly PortalRow[]) {
  const refunds = bills.filter(isRefund)
  const payments = new Set(bills.filter((bill) => !refunds.includes(bill)))
  const counts: RefundCounts = {
    refundExcludedCount: refunds.length,
    directPaymentExcludedCount: 0,
    refundUnmatchedCount: 0,
    refundAmbiguousCount: 0,
  }
  // A matched payment leaves the set at once, so no second refund can claim it: two equal refunds
  // of one payment give one match and one unmatched. Two equal payments make a refund ambiguous,
  // and both stay.
  for (const refund of refunds) {
    const candidates = [...payments].filter((payment) => reverses(refund, payment))
    if (candidates.length === 1) {
      payments.delete(candidates[0])
      counts.directPaymentExcludedCount += 1
    } else counts[candidates.length ? 'refundAmbiguousCount' : 'refundUnmatchedCount'] += 1
  }
  return { bills: [...payments], counts }
}

/** Empty without a refund. */
export function refundLine(counts: RefundCounts): string {
  if (!counts.refundExcludedCount) return ''
  // A zero count is falsy and drops out, so the last two parts show only when there is something
  // to tell.
  return [
    `已排除支付退款 ${counts.refundExcludedCount} 条`,
    `对应直接支付 ${counts.directPaymentExcludedCount} 条`,
    counts.refundUnmatchedCount && `未匹配 ${counts.refundUnmatchedCount} 条`,
    counts.refundAmbiguousCount && `多候选 ${counts.refundAmbiguousCount} 条`,
  ]
    .filter(Boolean)
    .join('，')
}

function isRefund(bill: PortalRow): boolean {
  const values = Object.values(bill).filter((value) => ['string', 'number'].includes(typeof value))
  const texts = [billField(bill, 'bill_type'), values.join('')].map(withoutBlanks)
  const says = (word: string) => texts.some((text) => text.includes(word))
  // The long word is enough by itself; the short one also turns up in ordinary bills, so it needs
  // a negative amount beside it.
  return says('支付退款') || (says('退款') && amountsOf(bill).some((amount) => amount < 0))
}

function reverses(refund: PortalRow, payment: PortalRow): boolean {
  // A bill without an amount counts as 0 and fails the sign test below, so it matches nothing. A
  // refund of -500 goes on only with a payment of about 500.
  const [refunded = 0] = amountsOf(refund)
  const [paid = 0] = amountsOf(payment)
  if (refunded >= 0 || paid <= 0 || differ(-refunded, paid, HALF_CENT)) return false
  const [own, other] = [refund, payment].map(identitiesOf)
  // Two empty identities are equal, but one that only one side has rules the pair out. The minimum
  // keeps bills that are alike merely in their gaps from matching.
  return (
    own.every((identity, position) => identity === other[position]) &&
    own.filter(Boolean).length >= FEWEST_SHARED_IDENTITIES
  )
}

function identitiesOf(bill: PortalRow): string[] {
  return IDENTITIES.map(
    ({ code, name }) => firstCode(bill, ...code) || withoutBlanks(firstValue(bill, ...name)),
  )
}

/** All that the bill names, its own amount first. One in brackets is negative. */
function amountsOf(bill: PortalRow): number[] {
  // The currency sign goes first, so that the brackets stand at the ends of the text: ￥(300)
  // becomes (300), then -300. A minus already inside the brackets is not doubled.
  return AMOUNT_KEYS.map((key) => withoutBlanks(bill[key]))
    .filter(Boolean)
    .map((text) => parseNumberLoose(text.replace(/[￥¥]/g, '').replace(/^\(-?(.*)\)$/, '-$1')))
}

/**
 * The default serves identities that have only a code or only a name.
 */
function keys(list = ''): string[] {
  return list.match(/\S+/g) ?? []
}
