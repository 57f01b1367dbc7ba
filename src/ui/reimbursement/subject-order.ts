import { type AccountSubject, textOf } from '../../shared/reimbursement/tables.ts'

/** The common ones first. */
export function compareSubjects(a: AccountSubject, b: AccountSubject): number {
  return (
    Number(b.is_common) - Number(a.is_common) ||
    sortOrderOf(a) - sortOrderOf(b) ||
    textOf(a.name).localeCompare(textOf(b.name), 'zh-CN')
  )
}

export function nextSortOrder(subjects: AccountSubject[]): number {
  return Math.max(0, ...subjects.map(sortOrderOf)) + 1
}

/** An import may have left a text there. */
function sortOrderOf({ sort_order }: AccountSubject): number {
  return Number(sort_order) || 0
}
