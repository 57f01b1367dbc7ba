/** An account subject, a party or an economic class: the portal wants both code and name. */
export type CodeAndName = readonly [code: string, name: string]

export const ECONOMIC_CLASSES = {
  basicSalary: ['30101', '基本工资'],
  allowance: ['30102', '津贴补贴'],
  /** The same code, which the unit's books name differently on this one line. */
  ruralAllowance: ['30102', '其他对个人和家庭的补助'],
  performance: ['30107', '绩效工资'],
  pension: ['30108', '机关事业单位基本养老保险缴费'],
  annuity: ['30109', '职业年金缴费'],
  medical: ['30110', '职工基本医疗保险缴费'],
  otherInsurance: ['30112', '其他社会保障缴费'],
  housingFund: ['30113', '住房公积金'],
  schoolHire: ['30199', '其他工资福利支出'],
  retirement: ['30302', '退休费'],
  survivor: ['30305', '生活补助'],
} as const satisfies Record<string, CodeAndName>
