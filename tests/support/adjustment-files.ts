/** What the housing fund and the insurance office send to the invented school. */

import { writeFileSync } from 'node:fs'
import path from 'node:path'
import type { InsuranceAssessmentRequest } from '../../src/shared/adjustments/assessment/types.ts'
import { roundMoney } from '../../src/shared/money.ts'
import { payrollPeriodKey } from '../../src/shared/periods.ts'
import { inventSchool, SCHOOL_UNIT, type School } from './school.ts'
import { type Cell, workbookBytes } from './workbooks.ts'

/**
 * The cells of `assessmentRows` are matched to these by position alone, so a column added or moved
 * here must be added or moved there too.
 */
export const ASSESSMENT_HEADERS = [
  '姓名',
  '证件号码',
  '单位名称',
  '费款所属期起',
  '费款所属期止',
  '征收项目',
  '个人应缴费额',
  '医疗包含方式',
]

/** Everybody in service has an account, and a base of 5000. */
export function writeHousingAccounts(folder: string, school: School = inventSchool()): string {
  // The position in the table makes the account number: the first person gets 00990 and then 1
  // padded to 13 digits, 009900000000000001. It is text, as a number of 18 digits would lose its
  // last ones.
  const rows = school.rows.在职工资.map(({ 姓名, 证件号码 }, index) => {
    return [String(姓名), String(证件号码), `00990${String(index + 1).padStart(13, '0')}`, 5000]
  })
  const sheets = { 职工: [['姓名', '证件号码', '个人账号', '个人缴存基数'], ...rows] }
  const file = path.join(folder, 'grxxlist.xls')
  writeFileSync(file, workbookBytes(sheets, 'biff8'))
  return file
}

/** Four rows: 20, 10 and 1 more than the person pays, and the same medical without the large part. */
export function assessmentRows(
  { name, idCard, pay }: { name: string; idCard: string; pay: Record<string, number> },
  month: string,
): Cell[][] {
  // The one month fills both the first and the last month of the period. Rounding removes the
  // tails that adding decimals can leave.
  const row = (item: string, amount: number, inclusion = '') => [
    ...[name, idCard, SCHOOL_UNIT.unitFullName, month, month],
    ...[item, roundMoney(amount), inclusion],
  ]
  return [
    row('机关事业单位基本养老保险', pay.养老保险缴费 + 20),
    row('职业年金', pay.职业年金缴费 + 10),
    row('基本医疗保险', pay.医疗保险, '不包含'),
    row('失业保险', pay.失业保险 + 1),
  ]
}

/**
 * Writes every person's rows for the first month, then for the next. `months` needs at least one
 * entry, and only the first goes into the file name, so a second call in the same folder with the
 * same first month replaces the file.
 */
export function writeAssessmentFile(
  folder: string,
  school: School = inventSchool(),
  months = [payrollPeriodKey(school.period)],
): string {
  const people = school.people.filter(({ table }) => table === '在职工资')
  const rows = months.flatMap((month) => people.flatMap((person) => assessmentRows(person, month)))
  const file = path.join(folder, `五险核定${months[0]}.xlsx`)
  writeFileSync(file, workbookBytes({ 核定: [ASSESSMENT_HEADERS, ...rows] }))
  return file
}

/** As the page sends it. */
export function assessmentRequest(
  paths: string[],
  changes: Partial<InsuranceAssessmentRequest> = {},
): InsuranceAssessmentRequest {
  return {
    mode: 'auto',
    files: paths.map((path) => ({ path })),
    action: 'both',
    currentYearHistory: true,
    historyMonths: [],
    excludedIds: [],
    batchCode: '',
    priorHandlingVerified: false,
    ...changes,
  }
}
