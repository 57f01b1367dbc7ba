import { sumMoney } from '../../shared/money.ts'
import { describeUnknownReview } from '../../shared/payroll/runs/reviewed-pay.ts'
import { periodOfDate, previousPayrollPeriod } from '../../shared/periods.ts'
import { failedSalarySummary, type LocalSalarySummary } from '../../shared/portal/local-summary.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { getDatabaseSync } from '../app/database/index.ts'
import { adviseAfterRestore, listRunsOfMonth, remarkOnReviewedPay } from '../payroll/runs/index.ts'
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
    reviewedPayRemark:
      remarkOnReviewedPay(getDatabaseSync(), run) ??
      adviseAfterRestore(run) ??
      describeUnknownReview(run),
    // What was pushed last month is in this month's pay too.
    restoreAdvice: adviseAfterRestore(previousPayrollPeriod(run)),
  }
}
