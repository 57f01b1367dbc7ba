/** What a column that the ledger has no field for holds, by its name. */

import { sumMoney } from '../../../shared/money.ts'
import {
  amountOf,
  TEMPORARY_AMOUNT_FIELDS,
  type TemporaryAmountField,
} from '../../../shared/temp-payroll/fields.ts'
import type { TemporaryAmounts } from '../../../shared/temp-payroll/row.ts'
import { normalizeHeaderText } from '../../../shared/text.ts'

const MONEY = /费|奖|金|补|贴|薪|酬|工资|绩效|扣|款|税|险/
/** They say how an amount came about, or where it goes. */
const RATES_AND_NOTES =
  /^(每|[日时]薪|(日|小时)工资)|(标准|基数|比例|系数|单价|率|得分|年限|天数|日数|次数|节数|时数|时长|小时|人数|月数|工龄|号|号码|卡|存折|账户|身份证|证件|邮编|电话|手机|方式|时间|日期|说明|备注|原因|事由|类别|类型|项目|签名|签字|签收|签领|表)$/
const SUMS =
  /[合小总共累]计|总[额数]|总(工资|收入)|(应|实|实际)(发|领|付|得|支)(工资|薪|报酬|金额|款|数|额|放|$)|应扣(总|款|额|$)|到手|发放(工资|金额|数|额)|打卡|代发|转账|税[前后](工资|收入|金额|所得|应|实|$)|扣.*后(工资|金额|$)|应税|计税|应纳税|免税|速算|上个?月工资|差[额异]|增减|成本|总费用/
/** Without a word for money they count days, lessons or marks. */
const COUNTS =
  /(数|天|日|月|年|次|节|分|级|量)$|班级|课时|学时|出勤|考勤|缺勤|[请事病产婚丧年休]假|迟到|早退|旷工|[年教]龄|楼层|组别|排名|名次/
const SHARE_OF_EMPLOYER =
  /单位(承担|负担|缴|交|部分|$)|(学校|企业|公司|财政)(承担|负担|缴)|^单位.*(险|养老|医疗|失业|工伤|生育|公积金|社保)/
/** They fit a single amount as well as the sum of others. */
const MAYBE_SUMS = /[三四五六]险|社保|社会保险|^(个人)?(保险费?|扣款|代扣|扣除)$|^(工资|薪酬)$/

const isInsurance = ({ group }: TemporaryAmountField) => group === 'personalInsurance'
const USUAL_SUMS: ((field: TemporaryAmountField) => boolean)[] = [
  ({ group }) => group === 'earnings',
  isInsurance,
  (field) => isInsurance(field) && field.key !== 'housing',
  (field) => isInsurance(field) || field.group === 'otherDeductions',
  (field) => isInsurance(field) || field.group === 'employerInsurance',
]

export function isPayByName(header: string): boolean {
  const name = bareName(header)
  if (!name || RATES_AND_NOTES.test(name) || SUMS.test(name)) return false
  return MONEY.test(name) || !COUNTS.test(name)
}

/** 实发金额 or 本月实发数（元）, but neither 上月实发 nor a single item such as 实发课时费. */
export function statesNetPay(header: string): boolean {
  return (
    /实发(?!.*(费|奖|补|贴|基本|绩效|签|人|天))/.test(header) &&
    !/上个?月|累计|差|已扣/.test(header)
  )
}

export function isShareOfEmployer(names: readonly string[]): boolean {
  return names.some((name) => SHARE_OF_EMPLOYER.test(bareName(name)))
}

/** 五险一金 beside its single insurances: nothing of it is missing. */
export function addsUpWhatWasRead(
  { name, amount }: { name: string; amount: number },
  person: TemporaryAmounts,
): boolean {
  const sumOf = (isPart: (field: TemporaryAmountField) => boolean) =>
    sumMoney(TEMPORARY_AMOUNT_FIELDS.filter(isPart).map((field) => amountOf(person, field) ?? 0))
  return (
    MAYBE_SUMS.test(bareName(name)) &&
    USUAL_SUMS.some((isPart) => Math.abs(sumOf(isPart) - amount) < 0.015)
  )
}

/** Without a unit or remark in brackets at its end. */
function bareName(header: string): string {
  return normalizeHeaderText(header).replace(/（[^（）]*）$/, '')
}
