/** The headers by which the declaration and the tax file are recognised, and then read. */

/** A file has either a column for each end of a row's period or a single one for both. */
export type PeriodHeaders = Record<'start' | 'end' | 'single', readonly string[]>

/** An item's text has two parts. */
export const DECLARATION_ITEM_HEADERS = [
  ['征收品目', '征收品目名称'],
  ['征收项目', '征收项目名称', '征收子目', '征收子目名称'],
]
export const DECLARATION_AMOUNT_HEADERS = [
  '应补（退）费额(元)',
  '应补（退）费额',
  '应缴费额(元)',
  '应缴费额',
]
export const DECLARATION_PERIOD_HEADERS: PeriodHeaders = {
  start: [
    '费款所属期起',
    '费款所属期开始',
    '费款所属期起始',
    '所属期起',
    '所属期开始',
    '所属期起始',
  ],
  end: ['费款所属期止', '费款所属期终', '费款所属期结束', '所属期止', '所属期结束'],
  single: ['费款所属期', '所属期'],
}

export const TAX_PERSON_HEADERS = ['姓名', '证件号码']
export const TAX_ITEM_HEADERS = ['所得项目', '所得项目名称']
export const TAX_AMOUNT_HEADERS = ['应补（退）税额', '本期应补（退）税额']
export const TAX_PERIOD_HEADERS: PeriodHeaders = {
  start: ['税款所属期起', '税款所属期开始', '税款所属期起始', '所得期间起'],
  end: ['税款所属期止', '税款所属期终', '税款所属期结束', '所得期间止'],
  single: ['税款所属期', '所得期间'],
}
