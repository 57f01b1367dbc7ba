/*
 * Describes the figure columns of the run table as titles, each with a function that gives a run's
 * text. Counts go through unchanged, while `money` adds up one or more amounts and formats the
 * total: 实发合计 is the sum of the three columns after it.
 */
import { formatMoneyZh } from '../../../../shared/money.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'

interface FigureColumn {
  title: string
  textOf(run: MonthlyPayrollRun): string | number
}

/** The figures of the run table, from 在职 to 退休房补实发. */
export const FIGURE_COLUMNS: readonly FigureColumn[] = [
  { title: '在职', textOf: (run) => run.activeCount },
  { title: '遗补', textOf: (run) => run.survivorCount },
  { title: '退休房补', textOf: (run) => run.retiredHousingCount },
  money('应发工资', (run) => [run.salaryTotal]),
  // From the workbook, what is withheld already includes the tax.
  money('社保个税', (run) => [
    run.withholdingTotal,
    run.dataSourceMode === 'integrated' ? run.taxTotal : 0,
  ]),
  money('实发合计', (run) => [
    run.activeActualPay,
    run.survivorActualPay,
    run.retiredHousingActualPay,
  ]),
  money('在职实发', (run) => [run.activeActualPay]),
  money('遗补实发', (run) => [run.survivorActualPay]),
  money('退休房补实发', (run) => [run.retiredHousingActualPay]),
]

/**
 * A missing amount counts as 0; otherwise it would turn the whole sum into NaN.
 */
function money(title: string, amountsOf: (run: MonthlyPayrollRun) => number[]): FigureColumn {
  const textOf = (run: MonthlyPayrollRun) =>
    formatMoneyZh(amountsOf(run).reduce((sum, amount) => sum + (amount ?? 0), 0))
  return { title, textOf }
}
