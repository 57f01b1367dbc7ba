/** The two workbooks and the table from which the invented school's pay is corrected. */

import type { Row } from '../../src/main/app/database/index.ts'
import type { School } from './school.ts'
import { workbookBytes } from './workbooks.ts'

export const BRIEF_HEADERS = ['人员编号', '姓名', '职务\n工资', '级别工资', '义教津贴', '义教补贴']

/** Everybody in service gets 100 more of 岗位工资 and 65 more of 薪级工资. */
export function salaryBriefBytes({ people, period }: School): Buffer {
  const rows = people
    .filter(({ table }) => table === '在职工资')
    .map(({ name, pay }, index) => [
      1001 + index,
      name,
      pay.岗位工资 + 100,
      pay.薪级工资 + 65,
      pay.岗位津贴,
      pay.生活补贴,
    ])
  return workbookBytes({
    简表: [[`工资简表（截止：${period.year}.${period.month}）`], BRIEF_HEADERS, ...rows],
  })
}

/** Everybody in service is due the 400 that they are paid, but every fifteenth has reached 450. */
export function townshipRows({ people, period, unit }: School): Row[] {
  return people
    .filter(({ table }) => table === '在职工资')
    .map(({ name, idCard }, index) => {
      const firstYear = Number(idCard.slice(6, 10)) + 23
      const isRaised = index % 15 === 4
      return {
        序号: index + 1,
        单位: unit.unitFullName,
        姓名: name,
        身份证号: idCard,
        工作时间: `${firstYear}.08`,
        工龄: period.year - firstYear,
        乡镇工作年限: isRaised ? 10 : 1 + (index % 9),
        原标准: 400,
        新标准: isRaised ? 450 : 400,
        执行时间: `${period.year}.01`,
      }
    })
}

/** Every retiree has this basic pension, and a supplement that does not count. */
export function pensionExportBytes({ people, period }: School, pension: number): Buffer {
  const month = `${period.year}${String(period.month).padStart(2, '0')}`
  const rows = people
    .filter(({ table }) => table === '退休工资')
    .flatMap(({ name, idCard }) => [
      ['A1', name, idCard, '基本养老金', pension, month],
      ['A1', name, idCard, '职业年金', 300, month],
      ['A1', name, idCard, '基本养老金', pension - 90, `${period.year - 1}12`],
    ])
  return workbookBytes({
    明细: [['个人编号', '姓名', '证件号码', '待遇类别', '待遇标准', '费款所属期'], ...rows],
  })
}
