/** People who stand in the salary workbook or in its salary table, but not in both. */

import { formatMoneyZh } from '../../money.ts'
import { listNames } from '../../text.ts'
import { sumOfPeople } from '../tables/salary-people.ts'

export interface PaidPerson {
  idCard: string
  name: string
  values: Readonly<Record<string, unknown>>
}

const WHOEVER_LEFT: Record<string, string> = {
  在职工资:
    '如果此人已经退休，请在「在职工资」中选中此人，点“退休”；「退休工资」中已有此人，或此人已经离职、调出的，请从「在职工资」中删除；仍在职的',
  其他工资: '如果此人已经停发，请从「其他工资」中删除；仍要发放的',
}

/** One sentence for each side: who is missing there, and what to do. */
export function describeOneSidedPeople(
  tableName: string,
  onlyInWorkbook: readonly PaidPerson[],
  onlyInTable: readonly PaidPerson[],
): string[] {
  const [workbook, table] = ['工资表', `「${tableName}」`]
  const missingFrom = (place: string, people: readonly PaidPerson[], otherPlace: string) => {
    const names = listNames(people.map(({ name, idCard }) => name || idCard))
    const pay = formatMoneyZh(sumOfPeople(people, '实发合计'))
    return `${place}中没有 ${names}，${otherPlace}中的实发合计是 ${pay}`
  }
  const sentences: string[] = []
  // A record without year and month would stop the month again.
  if (onlyInWorkbook.length)
    sentences.push(
      `${missingFrom(table, onlyInWorkbook, workbook)}。新增的人员，请在${table}中点“+ 记录”，填写姓名、证件号码、业务年度和月份（后两项与其他人相同）并保存，其余金额会在重新报账时按工资表写入；不该发放的，请从工资表中删去其所在行`,
    )
  if (onlyInTable.length)
    sentences.push(
      `${missingFrom(workbook, onlyInTable, table)}。${WHOEVER_LEFT[tableName]}，请在工资表中补上此人或改正其身份证号`,
    )
  return sentences
}
