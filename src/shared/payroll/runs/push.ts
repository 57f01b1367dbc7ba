import { parseJsonList } from '../../json.ts'
import type { StoredValues } from '../../sync/changes.ts'
import type { PayrollReconciliation } from '../outputs/report.ts'

export const PUSH_TARGETS = ['insurance', 'voucher', 'salary'] as const
const PUSH_FILE_KINDS = ['salary', 'retired-salary', 'backpay', 'retired-backpay'] as const
/** "unknown": the portal gave no certain answer, so the file may have arrived. */
const PUSH_FILE_OUTCOMES = ['success', 'failed', 'unknown'] as const

const PUSH_STATUSES = ['not-pushed', 'queued', 'success', 'failed', 'needs-repush'] as const
const REVIEW_STATUS = 'salary_review_status'
const PUSH_COLUMNS = [
  ...PUSH_TARGETS.map((target) => [`${target}_push_status`, `${target}_pushed_at`]),
  [REVIEW_STATUS, 'salary_reviewed_at'],
]
const REVIEW_STATUSES = ['not-reviewed', 'success', 'failed'] as const

export type PushTarget = (typeof PUSH_TARGETS)[number]
export type PushFileKind = (typeof PUSH_FILE_KINDS)[number]
export type BackpayFileKind = Extract<PushFileKind, 'backpay' | 'retired-backpay'>
export type PortalPushStatus = (typeof PUSH_STATUSES)[number]
export type SalaryReviewStatus = (typeof REVIEW_STATUSES)[number]

/** Identity number, year, month and salary category of a back-pay row, joined by "|". */
export type BackpayRowKey = string

export interface PushFileResult {
  kind: PushFileKind
  fileName: string
  salaryType?: string
  outcome: (typeof PUSH_FILE_OUTCOMES)[number]
  message?: string
  rowKeys?: BackpayRowKey[]
  at: string
}

export interface PeriodPushFileResult extends PushFileResult {
  /** 0 for a row of the back-pay ledger. */
  runId: number
}

/** What pushes of a month bring to the lists in the portal, in the words of its 摘要. */
export type PortalRecords = Record<Exclude<PushTarget, 'salary'>, string>

export type PushPreconditionResult =
  | {
      ok: true
      /** They may be in the portal although no run of the month says so. */
      untracedTargets?: PushTarget[]
      /** As `explainOtherPayees` gives it: of the insurance alone. */
      otherPayeesRemark?: string
      /** As `describeReviewedPay` gives it, once the month's salary has gone to review. */
      reviewedPayRemark?: string
    }
  | { ok: false; reason: string; reconciliation?: PayrollReconciliation | null }

export function normalizePushStatus(value: unknown): PortalPushStatus {
  return PUSH_STATUSES.find((status) => status === value) ?? 'not-pushed'
}

export function normalizeReviewStatus(value: unknown): SalaryReviewStatus {
  return REVIEW_STATUSES.find((status) => status === value) ?? 'not-reviewed'
}

/** An unknown result is stored as "failed". Salaries replace, and back pay has its ledger. */
export function mayHaveArrived(target: PushTarget, status: PortalPushStatus): boolean {
  return target !== 'salary' && status !== 'not-pushed'
}

/** A back-pay file has a result from before its upload on, of which the portal's answer takes the place. */
export function isSameUpload(one: PushFileResult, other: PushFileResult): boolean {
  return one.kind === other.kind && one.fileName === other.fileName && one.at === other.at
}

/** What one version of a run must take over from the other, so that no push is forgotten. */
export function joinRunPushes(kept: StoredValues, other: StoredValues): StoredValues {
  const joined: StoredValues = {}
  for (const [status, time] of PUSH_COLUMNS) {
    const known = (certaintyOf(other[status]) > certaintyOf(kept[status]) ? other : kept)[status]
    const settled = status === REVIEW_STATUS ? known : settlePush(known, Boolean(kept.is_outdated))
    if (settled !== kept[status]) joined[status] = settled
    if ((other[time] ?? '') > (kept[time] ?? '')) joined[time] = other[time]
  }
  const [own, theirs] = [kept, other].map((run) =>
    parsePushFileResults(run.push_file_results as string | null),
  )
  const isNews = (result: PushFileResult) => {
    const known = own.find((it) => isSameUpload(it, result))
    return !known || (known.outcome === 'unknown' && result.outcome !== 'unknown')
  }
  const news = theirs.filter(isNews)
  if (news.length) {
    const all = [...own.filter((known) => !news.some((it) => isSameUpload(it, known))), ...news]
    joined.push_file_results = JSON.stringify(all.sort((a, b) => a.at.localeCompare(b.at)))
  }
  return joined
}

/** Whether a push has to be repeated depends on the run as it is kept. */
function settlePush(status: StoredValues[string], isOutdated: boolean) {
  const hasArrived = status === 'success' || status === 'needs-repush'
  return hasArrived ? (isOutdated ? 'needs-repush' : 'success') : status
}

/** How much a status tells of what has arrived. */
export function certaintyOf(status: unknown): number {
  return [['failed'], ['queued'], ['needs-repush', 'success']].findIndex((level) =>
    level.some((it) => it === status),
  )
}

export function isBackpayFileKind(kind: PushFileKind): kind is BackpayFileKind {
  return kind === 'backpay' || kind === 'retired-backpay'
}

export function parsePushFileResults(text: string | null | undefined): PushFileResult[] {
  return parseJsonList(text).flatMap((value) => readPushFileResult(value) ?? [])
}

/** Nothing when the value is no result of a known kind and outcome. */
export function readPushFileResult(value: unknown): PushFileResult | undefined {
  const given = Object(value) as Record<string, unknown>
  const kind = PUSH_FILE_KINDS.find((kind) => kind === given.kind)
  const outcome = PUSH_FILE_OUTCOMES.find((outcome) => outcome === given.outcome)
  if (!kind || !outcome) return undefined
  return {
    kind,
    fileName: String(given.fileName ?? ''),
    ...(given.salaryType ? { salaryType: String(given.salaryType) } : {}),
    outcome,
    ...(given.message ? { message: String(given.message) } : {}),
    ...(Array.isArray(given.rowKeys) ? { rowKeys: given.rowKeys.map(String) } : {}),
    at: String(given.at ?? ''),
  }
}
