/** What a register's columns of numbers hold, by their names. */

import type { AmountKind } from './payments.ts'

export interface AmountHeader {
  index: number
  kind: AmountKind
}

/** The first that fits. Names count from their beginning: 住宿核定金额 is a part of the journey. */
const AMOUNT_KINDS: [names: RegExp, kind: AmountKind][] = [
  [/万元|^[亿万千百十元角分]$/, 'unclear'],
  [/^(本[次期月季])?(支付|付款)(总?[金款]?额|总?[合小]计|款)?$|^本次(应付)?(金额|款)?$/, 'paid'],
  [/^实际?([付发报缴]|支付|付款|报销)?(总?金?额|合计|款|工资)?$/, 'paid'],
  [/其中|[余差限]额|剩余|[结剩]余|[未欠]付|累计|增减|节[约省]|[付销]后|上[月期年]|去年/, 'other'],
  [/[单定]价|标准|均|每|比|预算|合同|中标|计划|指标|额度|可用|已用/, 'other'],
  [/^(?!.*[次已未实审核批付报]).*(自筹|财政|上级|捐|拨款$|资金$)/, 'source'],
  [/^(税后|学校|[本我][校单])/, 'paid'],
  [/^(以前|前期|已)?[已预]付|借款/, 'paidBefore'],
  [/^[^付报销]{1,3}后([实金价]|$)|^(优惠|折扣)价/, 'decided'],
  [/个人?(所得)?税|代扣|^扣税/, 'cut'],
  [/^[不未]含?税/, 'withoutTax'],
  [/^(价税|含税)/, 'withTax'],
  [/税[额金款费]?(金额)?$|进项|可抵扣/, 'tax'],
  [/[减扣罚]|优惠|折[让扣]|抹零|剔除|不予|退货/, 'cut'],
  [
    /^(报销|核[定准报]|审[定核批]|批[复准]|应[付报缴])(报销|支付)?(总?金?额|总?[合小]计|款)?$/,
    'decided',
  ],
  [/[金总款]额|小写|[合总小共]计|[价款数]$|实[付发报收缴]/, 'amount'],
]
/** In brackets only these tell: 金额（不含税）. */
const TELLING = /万元|^([不未]含?税|含税|核定|审[定核]|实[付报])/
/** Beside a price every …数 is one, also 核定数 and 实发数. */
const COUNT = /[^计][数量次天]$|^[应实]发$/
const NO_AMOUNT = /[号码序率]$|[扣得评]分$|日期|时间|年月|电话|大写|是否|附件$/

/** An empty name is no column of numbers. */
export function readAmountNames(names: string[]): AmountHeader[] {
  const isPriced = names.some((name) => /单价|标准/.test(name))
  const amounts = names.flatMap((name, index) => {
    const kind = amountKindOf(name, isPriced)
    return kind ? { index, kind } : []
  })
  const hasTotal = amounts.some(({ kind }) => kind === 'withTax')
  const tax = hasTotal ? amounts.findIndex(({ kind }) => kind === 'tax') : -1
  const firstPart = names.findIndex((name) => name.startsWith('其中'))
  return amounts.map(({ index, kind }, at) => {
    // Beside a total with tax a mere 金额 is the price, and 其中 goes on to the columns behind it.
    if (at < tax && kind === 'amount') return { index, kind: 'withoutTax' }
    const isPart = firstPart >= 0 && index > firstPart && kind === 'number'
    return { index, kind: isPart ? 'other' : kind }
  })
}

export function amountKindOf(name: string, isPriced = false): AmountKind | undefined {
  const header = name.replace(/[*＊:：￥¥]|单位.?元$/g, '')
  const bare = header.replace(/[（(][^）)]*[）)]/g, '')
  if (!bare || NO_AMOUNT.test(bare)) return undefined
  if (COUNT.test(bare) && (isPriced || !/[计额定核减报销付发款钱]数$/.test(bare))) return 'other'
  const told = /[（(]([^）)]+)[）)]/.exec(header)?.[1].match(TELLING)?.[0] ?? ''
  return AMOUNT_KINDS.find(([names]) => names.test(told + bare))?.[1] ?? 'number'
}
