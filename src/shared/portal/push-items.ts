/** What the pages hand to the portal page to be pushed. */

import type {
  BackpayRowKey,
  PortalPushStatus,
  PushFileKind,
  PushTarget,
} from '../payroll/runs/push.ts'
import type { DirectPayPushPackage, PortalPayRecord } from '../reimbursement/portal-records.ts'

/** One step that the portal page runs; what else it carries depends on its kind. */
export type PortalPushItem =
  InsurancePushItem | VoucherPushItem | SalaryImportPushItem | DirectPayPushItem

/** "unknown": the portal may hold the data, so only the user may send it again. */
export type PortalPushOutcome = 'success' | 'failed' | 'unknown'

interface PushItem {
  label: string
  /** Only on steps of a monthly payroll run. */
  runId?: number
  pushTarget?: PushTarget
  /**
   * Only of 全部推送: what its end has to say of the month's review. Worked out before it, as a push that
   * finds the salary in review notes that as a new review.
   */
  reviewAdvice?: string
}

export interface InsurancePushItem extends PushItem {
  kind: 'insurance'
  records: PortalPayRecord[]
}

export interface VoucherPushItem extends PushItem {
  kind: 'voucher'
  fileBase64: string
  fileName: string
  targetUnitFullName: string
  targetUnitImportCode: string
  /** Only on the voucher of a school-hired month. */
  schoolHireOutputId?: number
  schoolHireAttemptId?: string
}

export interface SalaryImportPushItem extends PushItem {
  kind: 'salary-system-import'
  mode: 'salary' | 'backpay'
  fileKind: PushFileKind
  fileBase64: string
  fileName: string
  fileSize: number
  /** Without a leading zero; not of back pay. */
  month?: string
  batchCode?: string
  salaryType: string
  /** Only of back pay. */
  rowKeys?: BackpayRowKey[]
}

export interface DirectPayPushItem
  extends PushItem,
    Pick<
      DirectPayPushPackage,
      'batchNo' | 'importPath' | 'regenerated' | 'importFileHash' | 'recordCount' | 'records'
    > {
  kind: 'direct-pay'
}

/** Comes with 全部推送: check first, stop at a failure, and end by sending the salary to review. */
export interface PortalPushPipelineRequest {
  mode: 'full-auto'
  label: string
  runId: number
  month: number
  skipSendReview: boolean
}

export const PUSH_TARGET_NAMES: Record<PushTarget, string> = {
  salary: '工资',
  insurance: '保险',
  voucher: '凭证',
}

export const PUSH_STATUS_NAMES: Record<PortalPushStatus, string> = {
  'not-pushed': '未推送',
  queued: '推送中',
  success: '已推送',
  failed: '推送失败',
  'needs-repush': '需重推',
}

function pushStatusKey({ runId = 0, pushTarget }: PortalPushItem): string | undefined {
  return runId > 0 && pushTarget ? `${runId}:${pushTarget}` : undefined
}

/**
 * Answers the status to store for a run's target before and after each of its steps. A target is
 * "queued" while any step is under way, also after a failed one: after a power cut, that alone
 * tells that something may have arrived.
 */
export function createPushItemStatusTracker(items: readonly PortalPushItem[]) {
  const targets = new Map(
    [...Map.groupBy(items, pushStatusKey)]
      .filter(([key]) => key)
      .map(([key, steps]) => [key, { remaining: steps.length, isQueued: false, hasFailed: false }]),
  )
  return {
    start(item: PortalPushItem): PortalPushStatus | undefined {
      const target = targets.get(pushStatusKey(item))
      if (!target || target.isQueued) return undefined
      target.isQueued = true
      return 'queued'
    },
    finish(item: PortalPushItem, ok: boolean): PortalPushStatus | undefined {
      const target = targets.get(pushStatusKey(item))
      if (!target) return undefined
      target.remaining -= 1
      target.hasFailed ||= !ok
      if (!target.hasFailed) return target.remaining > 0 ? undefined : 'success'
      target.isQueued = false
      return 'failed'
    },
  }
}
