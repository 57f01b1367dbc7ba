import { sumMoney } from '../../shared/money.ts'
import { formatPeriodZh, type Period, periodOfDate } from '../../shared/periods.ts'
import { failedSalarySummary, type LocalSalarySummary } from '../../shared/portal/local-summary.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { arePushesKnown, nameRestoredPc } from '../app/restore-marker/index.ts'
import { listRunsOfMonth, remarkOnReviewedPay } from '../payroll/runs/index.ts'
import {
  aggregateActiveSalary,
  sumActiveTransportAllowanceBatch002,
  sumActualPayByBatch,
  sumSalaryTableTotals,
} from '../payroll/tables/index.ts'

/** Answers a failure, and throws none. */
export function computeLocalSalarySummary(): LocalSalarySummary {
  try {
    const active = aggregateActiveSalary('001')
    const retired = sumSalaryTableTotals('退休工资')
    return {
      ok: true,
      ...summarizeCurrentRun(),
      traffic002Total: sumActiveTransportAllowanceBatch002(),
      activeTraffic001Total: active.交通补贴,
      activeBatchActualPayTotals: Object.fromEntries(sumActualPayByBatch()),
      activeOtherOneTotal: active.其他一,
      activeBasicPerformanceTotal: active.基础性绩效,
      activeHousingTotal: active.住房补贴,
      activeAllowanceTotal: active.教龄津贴,
      retiredHousingTotal: retired.住房补贴,
      retiredBackpayTotal: retired.补发工资,
      retiredActualPayTotal: retired.实发合计,
      otherActualPayTotal: sumSalaryTableTotals('其他工资').实发合计,
    }
  } catch (error) {
    return failedSalarySummary(messageOf(error))
  }
}

function summarizeCurrentRun() {
  const period = periodOfDate(now())
  const run = listRunsOfMonth(getDatabaseSync(), period).find(({ isOutdated }) => !isOutdated)
  if (!run) return { actualPayTotal: 0 }
  return {
    actualPayTotal: sumMoney([
      run.activeActualPay,
      run.survivorActualPay,
      run.retiredHousingActualPay,
    ]),
    reviewedPayRemark: remarkOnReviewedPay(getDatabaseSync(), run) ?? remarkOnForgottenReview(run),
  }
}

function remarkOnForgottenReview(month: Period): string | undefined {
  if (arePushesKnown(month)) return undefined
  return `${nameRestoredPc()}恢复过备份，${formatPeriodZh(month)}工资可能已经送审，只是本机没有记录。请到一体化查看：已送审且金额都对的，无需再送审；有人的金额与现在不同的，请先撤回该月工资，再推送工资并送审，否则仍按原来送审的金额发放。`
}
