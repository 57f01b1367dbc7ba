/*
 * Turns the states of a payroll month into the label and colour of a tag. The push and review tags
 * come from tables, and a status that is undefined or not listed there falls to a neutral `info`
 * tag.
 */
import type { ReviewStatus } from '../../../shared/payroll/outputs/report.ts'
import { PUSH_STATUS_NAMES } from '../../../shared/portal/push-items.ts'

/** What a tag says, and its colour. */
export interface Tag {
  label: string
  type: 'success' | 'warning' | 'danger' | 'info'
}

const PUSH_TAGS: Record<string, Tag> = {
  queued: { label: PUSH_STATUS_NAMES.queued, type: 'warning' },
  success: { label: PUSH_STATUS_NAMES.success, type: 'success' },
  failed: { label: PUSH_STATUS_NAMES.failed, type: 'danger' },
  'needs-repush': { label: PUSH_STATUS_NAMES['needs-repush'], type: 'warning' },
}

const REVIEW_TAGS: Record<string, Tag> = {
  passed: { label: '通过', type: 'success' },
  failed: { label: '未通过', type: 'danger' },
  warning: { label: '有提醒', type: 'warning' },
}

/**
 * Only `integrated` gets the first tag. An undefined mode therefore also reads as the Excel mode.
 */
export function dataSourceTag(mode: string | undefined): Tag {
  return mode === 'integrated'
    ? { label: '本地工资数据', type: 'success' }
    : { label: '工资表 Excel 兼容模式', type: 'warning' }
}

/**
 * `not-pushed` has no entry in the table, and reaches its label through the default.
 */
export function pushTag(status: string | undefined): Tag {
  return PUSH_TAGS[status ?? ''] ?? { label: PUSH_STATUS_NAMES['not-pushed'], type: 'info' }
}

export function reviewTag(status: ReviewStatus | undefined): Tag {
  return REVIEW_TAGS[status ?? ''] ?? { label: '未复核', type: 'info' }
}
