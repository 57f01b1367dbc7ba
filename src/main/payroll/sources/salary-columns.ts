/** Where the unit's workbook has each amount. The layout is fixed: no header is looked up to read it. */

import { columnIndex } from '../../../shared/columns.ts'

/**
 * Item names to column letters. Two items may share a letter and then read the same cell.
 */
export type Columns = Record<string, string>

/**
 * Indexes rather than letters, so they can pick from a row's cells directly.
 */
export const [NUMBER, ID_CARD, ACCOUNT, NAME] = ['A', 'C', 'D', 'E'].map(columnIndex)

/**
 * The keys become those of each person's values, so renaming one breaks whoever reads it by name,
 * such as the sum for 其他一.
 */
export const ACTIVE_PERSON_COLUMNS: Columns = {
  岗位工资: 'F',
  薪级工资: 'G',
  基本补发: 'H',
  '教（工）龄补贴': 'J',
  岗位津贴: 'K',
  生活补贴: 'L',
  绩效补发: 'M',
  基础性绩效工资: 'N',
  乡镇补贴: 'O',
  农村教师补贴: 'O',
  边远补贴: 'P',
  边远乡镇补贴: 'P',
  住房补贴: 'Q',
  交通费: 'R',
  应发工资: 'S',
  养老保险缴费: 'T',
  职业年金缴费: 'U',
  医疗保险: 'V',
  失业保险: 'W',
  公积金: 'X',
  当月个人所得税: 'Y',
  代扣合计: 'AB',
  实发合计: 'AC',
}

/**
 * Applies to the total row, where column A holds the headcount instead of a person's number.
 */
export const ACTIVE_TOTAL_COLUMNS: Columns = {
  岗位工资: 'F',
  薪级工资: 'G',
  基本补发: 'H',
  应发基础工资: 'I',
  教龄津贴: 'J',
  岗位津贴: 'K',
  生活补贴: 'L',
  绩效补发: 'M',
  基础性绩效: 'N',
  乡镇补贴: 'O',
  边远乡镇补贴: 'P',
  住房补贴: 'Q',
  交通补贴: 'R',
  应发工资合计: 'S',
  养老保险: 'T',
  职业年金: 'U',
  医保大病统筹: 'V',
  失业保险: 'W',
  住房公积金: 'X',
  个税: 'Y',
  扣款补发: 'Z',
  补扣工资: 'AA',
  五险一金: 'AB',
  实发工资合计: 'AC',
  人数: 'A',
}

/**
 * Shared by both survivor layouts below; each adds its own names for column AC.
 */
const SURVIVOR_COLUMNS: Columns = { 人数: 'Q', 遗属补助: 'R', 补发数: 'S' }
export const SURVIVOR_PERSON_COLUMNS: Columns = {
  ...SURVIVOR_COLUMNS,
  应发工资小计: 'AC',
  实发合计: 'AC',
}
export const SURVIVOR_TOTAL_COLUMNS: Columns = { ...SURVIVOR_COLUMNS, 合计: 'AC' }
