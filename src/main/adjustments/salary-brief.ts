import { withoutBlanks } from '../../shared/text.ts'

export const SALARY_BRIEF_REQUIRED_HEADERS = [
  '人员编号',
  '姓名',
  '职务工资',
  '级别工资',
  '义教津贴',
  '义教补贴',
]

/** The place of the header row of a salary-grade brief, looked for in the first ten rows; else -1. */
export function findSalaryBriefHeaderRow(rows: readonly (readonly unknown[])[]): number {
  return rows.slice(0, 10).findIndex((row) => {
    const headers = row.map(withoutBlanks)
    return SALARY_BRIEF_REQUIRED_HEADERS.every((header) => headers.includes(header))
  })
}
