import type { PortalPushItem, PortalPushOutcome } from '../../../shared/portal/push-items.ts'

const MOST_ATTEMPTS = 3

export type Verdict = 'done' | 'try-again' | 'give-up' | 'stop-as-unknown'

/** What may have arrived is never sent again unasked. Attempts count from 1. */
export function verdictAfterAttempt(
  item: PortalPushItem,
  outcome: PortalPushOutcome,
  attempt: number,
): Verdict {
  if (outcome === 'success') return 'done'
  if (outcome === 'unknown' && addsUp(item)) return 'stop-as-unknown'
  return attempt < MOST_ATTEMPTS && !isSchoolHireVoucher(item) ? 'try-again' : 'give-up'
}

/** Only a salary change file replaces what an earlier import left. */
export function addsUp(item: PortalPushItem): boolean {
  return item.kind !== 'salary-system-import' || item.mode !== 'salary'
}

export function isSchoolHireVoucher(
  item: PortalPushItem,
): item is PortalPushItem & { kind: 'voucher'; schoolHireOutputId: number } {
  return item.kind === 'voucher' && Boolean(item.schoolHireOutputId)
}
