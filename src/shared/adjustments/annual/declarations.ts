/** The three files that go to the authorities: their layouts and their rows. */

import { roundMoney } from '../../money.ts'
import { HOUSING_FUND_RATE, roundAdjustmentYuan } from './formulas.ts'
import { sortedByName } from './people.ts'
import type {
  AnnualAdjustmentSalaryRow,
  HousingFundAccount,
  PersonalTaxIncomeRow,
} from './types.ts'

export const BuiltinTemplateFiles = {
  personalTax: '正常工资薪金所得.xls',
  socialBase: '参保职工列表模板.xlsx',
  housingFund: 'grjcjsList.xls',
} as const

/**
 * Their order sets columns E to K of the social insurance sheet. `socialBaseCells` writes one base
 * for each code, so the header and the rows grow together, but the fixed counts in the layout do
 * not.
 */
export const SOCIAL_BASE_ITEM_CODES = [
  '120|机关事业单位养老保险',
  '180|职业年金',
  '210|失业保险',
  '310|职工基本医疗保险',
  '330|大额医疗费用补助',
  '410|工伤保险',
  '510|生育保险',
]

/**
 * `personalTaxCells` fills these 28 columns by position, so a header that is added or moved needs
 * the same change there.
 */
const PERSONAL_TAX_IMPORT_HEADERS = [
  '工号',
  '*姓名',
  '*证件类型',
  '*证件号码',
  '本期收入',
  '本期免税收入',
  '基本养老保险费',
  '基本医疗保险费',
  '失业保险费',
  '住房公积金',
  '累计子女教育',
  '累计继续教育',
  '累计住房贷款利息',
  '累计住房租金',
  '累计赡养老人',
  '累计3岁以下婴幼儿照护',
  '累计个人养老金',
  '企业(职业)年金',
  '商业健康保险',
  '税延养老保险',
  '公务交通费用',
  '通讯费用',
  '律师办案费用',
  '西藏附加减除费用',
  '其他',
  '准予扣除的捐赠额',
  '减免税额',
  '备注',
]

/**
 * Column D holds the identity number. It must be text, since a spreadsheet number keeps only about
 * 15 digits. A header of up to 8 characters gets the width 12, one of 11 gets 15.
 */
export const PERSONAL_TAX_LAYOUT = {
  format: 'xls' as const,
  sheetName: '正常工资薪金收入',
  headerRows: [PERSONAL_TAX_IMPORT_HEADERS],
  textColumns: ['D'],
  widths: PERSONAL_TAX_IMPORT_HEADERS.map((header) => Math.max(12, header.length + 4)),
  merges: [],
  instructions: [
    '注意事项：模板中带 * 的栏目为必填项，导入时不能为空。',
    '证照类型填写范围',
    '居民身份证',
  ],
}

/**
 * Each header row has 11 cells: four for the person and seven for the insurance items. Column C is
 * text because it holds the identity number.
 */
export const SOCIAL_BASE_LAYOUT = {
  format: 'xlsx' as const,
  sheetName: '缴费工资申报数据',
  headerRows: [
    ['单位社保费缴费工资年度申报', ...times(10, '')],
    ['*缴费人识别号：', '', '', '', ...SOCIAL_BASE_ITEM_CODES],
    ['*姓名', '*身份证件类型代码', '*身份证件号码', '分组', ...times(7, '缴费工资')],
  ],
  textColumns: ['C'],
  widths: times(11, 20),
  merges: ['A1:D1', 'B2:D2'],
  instructions: [
    '1、简要说明',
    '按照该模板标准将员工工资信息编辑好，将该模板导入系统后即可申报。',
    '身份证件类型默认居民身份证代码 201。',
  ],
}

export const HOUSING_FUND_LAYOUT = {
  format: 'xls' as const,
  sheetName: 'Sheet 1',
  headerRows: [
    ['缴存基数调整列表'],
    [
      '证件号码',
      '姓名',
      '调整前缴存基数',
      '调整后缴存基数',
      '调整后单位月缴存额',
      '调整后个人月缴存额',
      '调整后月缴存额',
      '调整后住房补贴月缴存额',
      '个人账号',
    ],
  ],
  textColumns: ['A', 'I'],
  widths: [9.4, 5.4, 15.4, 15.4, 19.4, 19.4, 15.4, 23.4, 9.4],
  merges: ['A1:I1'],
}

export interface SocialBaseRow {
  idCard: string
  name: string
  base: number
}

type HousingDeclarationRow = ReturnType<typeof housingDeclarationRow>

/**
 * People whose base is 0 are not declared.
 */
export function socialBaseListRows(rows: readonly AnnualAdjustmentSalaryRow[]): SocialBaseRow[] {
  return sortedByName(rows.filter(({ socialBase }) => socialBase > 0)).map(
    ({ idCard, name, socialBase }) => ({ idCard, name, base: socialBase }),
  )
}

/** The centre wants a base, so it is worked back from the whole yuan that are paid. */
export function housingDeclarationRow(
  { idCard, name, housing }: AnnualAdjustmentSalaryRow,
  account: HousingFundAccount | undefined,
) {
  // A housing amount of 1234.5 becomes 1235 for the unit and the same for the person, 2470
  // together, and a base of about 10291.67. Without a known account the former base is 0 and the
  // account is empty.
  const amount = roundAdjustmentYuan(housing)
  return {
    idCard,
    name,
    beforeBase: account?.base ?? 0,
    afterBase: roundMoney(amount / HOUSING_FUND_RATE),
    unitAmount: amount,
    personalAmount: amount,
    monthlyAmount: amount * 2,
    housingAllowance: 0,
    account: account?.account ?? '',
  }
}

/**
 * Four cells for the person, income and tax-free income, four insurance amounts, seven zeros, the
 * annuity, nine zeros and an empty remark make 28.
 */
export function personalTaxCells(row: PersonalTaxIncomeRow) {
  const person = ['', row.name, '居民身份证', row.idCard]
  const insurance = [row.pension, row.medical, row.unemployment, row.housing]
  return [...person, row.income, 0, ...insurance, ...times(7, 0), row.annuity, ...times(9, 0), '']
}

/**
 * The group stays empty, and the same base goes under every item.
 */
export function socialBaseCells({ idCard, name, base }: SocialBaseRow) {
  return [name, '201', idCard, '', ...times(SOCIAL_BASE_ITEM_CODES.length, base)]
}

/**
 * The order is that of the second header row in `HOUSING_FUND_LAYOUT`.
 */
export function housingFundCells(row: HousingDeclarationRow) {
  const amounts = [row.unitAmount, row.personalAmount, row.monthlyAmount, row.housingAllowance]
  return [row.idCard, row.name, row.beforeBase, row.afterBase, ...amounts, row.account]
}

/**
 * All cells get the very same value, which suits strings and numbers but not objects that are
 * changed later.
 */
function times<Value>(count: number, value: Value): Value[] {
  return Array<Value>(count).fill(value)
}
