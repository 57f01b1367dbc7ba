/** What the consistency audit compares, and when two values say the same. */

import { withoutBlanks } from '../text.ts'
import { dateForm, ethnicityForm, plainForm } from './comparison.ts'

export interface AuditFieldRule {
  key: string
  label: string
  /** The first field that the worksheet has counts. */
  masterFields: readonly string[]
  sourceFields: readonly string[]
  /** The form in which its values are compared. */
  form: (text: string) => string
}

export const ID_CARD_FIELD_ALIASES = [
  '身份证号码',
  '身份证号',
  '证件号码*',
  '证件号码',
  '教职工身份证号',
]
export const PERSONNEL_STATUS_FIELD_ALIASES = ['人员状态', '人员状态*', '状态', '状态*']
/**
 * Whoever is listed on one of these worksheets counts as inactive in the audit, even when 人事信息
 * gives the status 在职.
 */
export const AUDIT_INACTIVE_SOURCE_WORKSHEETS = [
  '退休工资',
  '新房补',
  '人事退休',
  '其他工资',
  '其他人员',
]

const name = rule('name', '姓名', plainForm, ['姓名*'])
/**
 * On the master side the bare 单位 is only a label, so both field lists are replaced; among the
 * source fields it stays as a late choice.
 */
const unit: AuditFieldRule = {
  ...rule('unit', '单位', plainForm, []),
  masterFields: ['单位名称', '单位全称'],
  sourceFields: ['单位名称', '单位名称*', '单位全称', '单位', '所在学校'],
}
const status = rule('personnelStatus', '人员状态', statusForm, ['人员状态*'])
const sex = rule('sex', '性别', plainForm, ['性别*'])
const ethnicity = rule('ethnicity', '民族', ethnicityForm, ['民族*'])
const birthDate = rule('birthDate', '出生日期', dateForm, ['出生日期*', '出生年月'])
const workDate = rule('workDate', '参加工作时间', dateForm, [
  '参加工作时间*',
  '工作时间',
  '参加工作年月',
])
const workYears = rule('workYears', '工龄', numberForm, ['工龄（年）*', '工龄（年）', '工龄(年）'])
const townshipYears = rule('townshipYears', '乡镇工作年限', numberForm, ['乡镇工作年限（年）'])

/**
 * Keyed by worksheet name: the audit reads these worksheets as its sources and compares a row by
 * the rules of its own worksheet.
 */
export const CONSISTENCY_AUDIT_SOURCES: Record<string, readonly AuditFieldRule[]> = {
  在职工资: [name, unit],
  乡镇补贴: [name, unit, status, workDate, workYears, townshipYears],
  绩效工资: [name, status],
  在编教职工基本信息: [name, unit, status, sex, ethnicity, birthDate],
}

/** A year and month agree with every day of that month. */
export function auditValuesEqual(a: string, b: string, { form }: AuditFieldRule): boolean {
  if (a === b) return true
  // Sorting by length puts a year and month first: 1990.12 gives 1990-12 and 19901205 gives
  // 1990-12-05, which begins with 1990-12- and so agrees.
  const [shorter, longer] = [form(a), form(b)].sort((x, y) => x.length - y.length)
  return (
    shorter === longer ||
    (form === dateForm && shorter.length === 7 && longer.startsWith(`${shorter}-`))
  )
}

export function isActiveStatusText(text: string): boolean {
  return statusForm(text) === '在职'
}

export function isInactiveStatusText(text: string): boolean {
  return /退休|其他|调出|去世/.test(text)
}

function statusForm(text: string): string {
  // Only the whole word is replaced: 不在岗 stays as it is and does not become active.
  return withoutBlanks(text).replace(/^(在岗|正常)$/, '在职')
}

function numberForm(text: string): string {
  const plain = text.replaceAll(',', '')
  // The empty text is kept apart because Number turns it into 0, which would make a missing value
  // equal to 0. 1,200 and 1200.0 both become 1200.
  return plain && Number.isFinite(Number(plain)) ? String(Number(plain)) : withoutBlanks(plain)
}

/**
 * Has to be a function declaration, since the constants above call it while the module loads. The
 * label doubles as the master's field name and as the first source field tried.
 */
function rule(
  key: string,
  label: string,
  form: AuditFieldRule['form'],
  otherSourceFields: string[],
): AuditFieldRule {
  return { key, label, form, masterFields: [label], sourceFields: [label, ...otherSourceFields] }
}
