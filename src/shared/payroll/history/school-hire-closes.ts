import { isRecord } from '../../json.ts'
import { isPositiveInteger } from '../../numbers.ts'
import { isMonthKey } from '../../periods.ts'
import { isTextLike } from '../../text.ts'
import { type HistoryFieldConfig, TEMPORARY_SALARY_TYPE_ID } from './history.ts'
import { findHistoryFieldConfig } from './history-categories.ts'

/** What the close of a school-hired month leaves in the history month that reported it. */
export interface SchoolHireCloseMarker {
  version: 1
  /** The three months are written YYYY-MM. */
  period: string
  reportPeriod: string
  nextPeriod: string
  ledgerVersion: number
  sourceHash: string
  closedAt: string
}

/** The batch of the rows that such a close writes begins with this. */
export const SCHOOL_HIRE_CLOSE_BATCH_PREFIX = 'schoolhire-close:'

export function schoolHireCloseReceipts(
  configs: readonly HistoryFieldConfig[],
): SchoolHireCloseMarker[] {
  const config = findHistoryFieldConfig(configs, TEMPORARY_SALARY_TYPE_ID)
  const markers = config?.columns[0]?.raw.schoolHireCloses
  if (markers === undefined) return []
  if (Array.isArray(markers) && markers.every(isMarker)) return markers
  throw new Error('校聘独立月结历史留痕损坏，不能自动处理')
}

export function hasSchoolHireCloses(configs: readonly HistoryFieldConfig[]): boolean {
  return schoolHireCloseReceipts(configs).length > 0
}

function isMarker(marker: unknown): marker is SchoolHireCloseMarker {
  if (!isRecord(marker)) return false
  const { version, period, reportPeriod, nextPeriod, ledgerVersion, sourceHash, closedAt } = marker
  return (
    version === 1 &&
    [period, reportPeriod, nextPeriod].every(isMonthKey) &&
    isPositiveInteger(ledgerVersion) &&
    isTextLike(sourceHash, /^[0-9a-f]{64}$/) &&
    typeof closedAt === 'string'
  )
}
