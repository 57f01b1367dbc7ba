/** The unit's own salary figures, in yuan, which the portal's are held against. */
export interface LocalSalarySummary {
  ok: boolean
  /** Why it is not `ok`. */
  message?: string
  /** Of the current month's run; 0 without one. */
  actualPayTotal: number
  /** Why the pay in review is not, or may not be, that of this run; empty when it is. */
  reviewedPayRemark?: string
  /** After a restore: why the portal may hold other amounts that no push will correct. */
  restoreAdvice?: string
  traffic002Total: number
  activeTraffic001Total?: number
  /** By batch code. */
  activeBatchActualPayTotals?: Record<string, number>
  activeOtherOneTotal: number
  activeBasicPerformanceTotal: number
  activeHousingTotal: number
  activeAllowanceTotal: number
  retiredHousingTotal: number
  retiredBackpayTotal: number
  retiredActualPayTotal: number
  otherActualPayTotal: number
}

export function failedSalarySummary(message: string): LocalSalarySummary {
  return {
    ok: false,
    message,
    actualPayTotal: 0,
    traffic002Total: 0,
    activeOtherOneTotal: 0,
    activeBasicPerformanceTotal: 0,
    activeHousingTotal: 0,
    activeAllowanceTotal: 0,
    retiredHousingTotal: 0,
    retiredBackpayTotal: 0,
    retiredActualPayTotal: 0,
    otherActualPayTotal: 0,
  }
}
