/** Choosing a subject: the same in the form, the batch entry and the batch dialog. */

import { type AccountSubject, defaultSubjectSummary, textOf } from '../reimbursement/tables.ts'

const COMMON_UNLESS_MARKED = 8

/** What follows from a new subject. A summary that the user wrote is never overwritten. */
export function changeSubject(
  subjects: readonly AccountSubject[],
  before: { subject: string; summary: string },
  subject: string,
): { summary: string; deptEcoClass: string } {
  const summary = before.summary.trim()
  const isOldDefault =
    before.subject &&
    before.subject !== subject &&
    [summaryOfSubject(subjects, before.subject), defaultSubjectSummary(before.subject)].includes(
      summary,
    )
  return {
    summary: !summary || isOldDefault ? summaryOfSubject(subjects, subject) : before.summary,
    deptEcoClass: textOf(findSubject(subjects, subject)?.dept_eco_class),
  }
}

export function summaryOfSubject(subjects: readonly AccountSubject[], name: string): string {
  if (!name.trim()) return ''
  return findSubject(subjects, name)?.default_summary || defaultSubjectSummary(name)
}

export function findSubject(subjects: readonly AccountSubject[], name: string) {
  return subjects.find((subject) => subject.name === name)
}

/** The names on offer, and the label of the option that shows more or fewer, if there is one. */
export function subjectOptions(
  subjects: readonly AccountSubject[],
  current: string,
  isExpanded: boolean,
): { names: string[]; moreLabel?: string } {
  const namesOf = (list: readonly AccountSubject[]) => list.map(({ name }) => textOf(name))
  const marked = subjects.filter(({ is_common }) => is_common === 1)
  const common = namesOf(marked.length ? marked : subjects.slice(0, COMMON_UNLESS_MARKED))
  const moreCount = subjects.length - common.length
  if (!moreCount) return { names: common }
  if (isExpanded) return { names: namesOf(subjects), moreLabel: '收起常用科目' }
  const addsCurrent = findSubject(subjects, current) && !common.includes(current)
  return {
    names: addsCurrent ? [...common, current] : common,
    moreLabel: `更多科目（${moreCount}）`,
  }
}
