/** A month of the school-hired ledger, as the pages read and change it. Months are YYYY-MM. */

import type { TemporaryPayrollFunding } from './funding.ts'
import type { TemporaryPayrollRow, TemporaryRowContent } from './row.ts'
import type { TemporaryPayrollLedgerTotals } from './totals.ts'

export type TemporaryPayrollStatus = 'draft' | 'reconciling' | 'passed' | 'archived'
export type TemporaryVersionSource = 'import' | 'manual'

export interface TemporaryVersionFacts {
  /** 0 while the month has no version. */
  importVersion: number
  status: TemporaryPayrollStatus
  versionSource: TemporaryVersionSource
  hasManualEdits: boolean
  sourceFileName: string
}

export interface TemporaryPaymentStatuses {
  salaryPaymentStatus: string
  insurancePaymentStatus: string
  housingPaymentStatus: string
}

/** What the ledger itself reads of a stored reconciliation. */
export interface StoredReconciliationReport {
  period: string
  importVersion?: number
  passed: boolean
  blockers: string[]
  ledgerAmounts?: { note: string }
}

export interface TemporaryPayrollLedgerView
  extends TemporaryVersionFacts,
    TemporaryPaymentStatuses {
  period: string
  unitName: string
  isCurrent: boolean
  /** Empty while the month can be changed. */
  readOnlyReason: string
  sourceContentHash: string
  funding: TemporaryPayrollFunding
  remark: string
  rows: TemporaryPayrollRow[]
  totals: TemporaryPayrollLedgerTotals
  /** Newest first. */
  versions: (TemporaryVersionFacts & { isCurrent: boolean; createdAt: string; updatedAt: string })[]
  lastReconciliation: {
    importVersion: number
    checkedAt: string
    report: StoredReconciliationReport
    note: string
  } | null
}

export interface TemporaryPayrollPeriodSummary
  extends TemporaryVersionFacts,
    TemporaryPaymentStatuses {
  period: string
  year: number
  month: number
  rowCount: number
  peopleCount: number
  grossPay: number
  deductionTotal: number
  netPay: number
  employerTotal: number
  personalTax: number
  updatedAt: string
}

export interface TemporaryPayrollLedgerQuery {
  period?: string
  version?: number
}

export interface TemporaryPayrollSaveRequest {
  period: string
  /** The version that the user started from. */
  expectedVersion: number
  rows: TemporaryRowContent[]
  funding?: TemporaryPayrollFunding
  remark?: string
}

export interface TemporaryPayrollRemovalRequest {
  months: { period: string; expectedVersion: number; rowIndexes: number[] }[]
}
