/**
 * Months were once closed for both payrolls together, and the ledger carried into the next month.
 * Nothing writes a new receipt of that kind, but those in older data are still honoured.
 */

import { canonicalJson, isRecord } from '../json.ts'
import { type Period, readExactPeriod } from '../periods.ts'
import type { TemporaryPayrollRow } from './row.ts'

export interface TemporaryMonthCloseReceipt {
  version: 1
  /** Pairs the receipt in the history month with the one in the close's batch. */
  token: string
  unitKey: string
  period: Period
  /** The ledger is archived and carried forward. */
  advanced: boolean
  source: { version: number; status: string; fingerprint: string } | null
  next: { version: number; fingerprint: string } | null
}

const GROUPS = [
  'earnings',
  'personalInsurance',
  'employerInsurance',
  'otherDeductions',
  'bases',
  'coverage',
] as const

export function parseTemporaryMonthCloseReceipt(value: unknown): TemporaryMonthCloseReceipt {
  if (!isRecord(value)) throw new Error('临时月结恢复留痕格式损坏')
  if (!isReceipt(value)) throw new Error('临时月结恢复留痕不完整，不能自动处理')
  const { advanced, source, next } = value
  if (advanced ? !source !== !next : next) throw new Error('临时月结恢复留痕状态冲突')
  return value
}

/** What such a close put into the history for one person. */
export function combinedCloseValues(
  row: TemporaryPayrollRow,
  version: object | null,
): Record<string, unknown> {
  const total = (key: keyof typeof row.totals.complete) =>
    row.totals.complete[key] ? row.totals[key] : null
  const fields = GROUPS.flatMap((group) =>
    Object.entries(row[group]).map(([key, value]) => [`${group}.${key}`, value]),
  )
  return {
    姓名: row.name,
    证件号码: row.idCard,
    工资类别名称: '临时工资',
    应发工资: total('grossPay'),
    代扣合计: total('deductionTotal'),
    实发合计: total('netPay'),
    单位承担合计: total('employerTotal'),
    扣五险后个税前金额: row.preTaxNetPay,
    本月金额已扣公积金: row.netHousingIncluded,
    临时工资完整快照: canonicalJson({ period: version, row }),
    ...Object.fromEntries(fields),
  }
}

function isReceipt(
  value: Record<string, unknown>,
): value is Record<string, unknown> & TemporaryMonthCloseReceipt {
  const { version, token, unitKey, period, advanced, source, next } = value
  return (
    version === 1 &&
    typeof token === 'string' &&
    token !== '' &&
    typeof unitKey === 'string' &&
    isRecord(period) &&
    [period.year, period.month].every(Number.isInteger) &&
    readExactPeriod(period.year, period.month) !== undefined &&
    typeof advanced === 'boolean' &&
    (source === null || (namesVersion(source) && typeof source.status === 'string')) &&
    (next === null || namesVersion(next))
  )
}

function namesVersion(value: unknown): value is Record<string, unknown> {
  return (
    isRecord(value) &&
    Number.isInteger(value.version) &&
    Number(value.version) >= 1 &&
    typeof value.fingerprint === 'string'
  )
}
