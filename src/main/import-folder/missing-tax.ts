import { existsSync } from 'node:fs'
import { formatMoneyZh } from '../../shared/money.ts'
import { rangeIsExactlyMonth } from '../../shared/payroll/sources/source-periods.ts'
import type { ParsedTaxFile } from '../../shared/payroll/sources/sources.ts'
import { type Period, payrollPeriodKey, previousPayrollPeriod } from '../../shared/periods.ts'
import { getMonthlyPayrollRunById } from '../payroll/runs/index.ts'
import { parseTaxWorkbook } from '../payroll/sources/index.ts'
import { findMonthSources } from './sources.ts'

/** For a run that was made before the month's tax file came; nothing for any other. */
export async function explainMissingTax(runId: number): Promise<string | null> {
  const run = getMonthlyPayrollRunById(runId)
  // The path of its tax file tells nothing of a run that has come from the other PC.
  const check = run?.reportSnapshot?.reconciliation?.checks.find(
    ({ key }) => key === 'backpay-tax-total',
  )
  if (!run || check?.status !== 'not_run') return null
  const { path, name } = (await findMonthSources(payrollPeriodKey(run))).tax
  if (!path || !existsSync(path)) return null
  // What is wrong with an unreadable one, the next generation will say.
  const tax = await parseTaxWorkbook(path).catch(() => undefined)
  if (tax && !isOwedIn(run, tax)) return null
  const amount = tax ? `，税额合计 ${formatMoneyZh(tax.totalTax)} 元` : ''
  const wayOn = run.archivedAt ? '先反月结，再重新点“工资报账”' : '先重新点“工资报账”'
  return `这份报表生成时还没有个税文件，工资没有扣个税；现在已有个税文件“${name}”${amount}。请${wayOn}，然后推送新的报表，否则工资会不扣个税就送审发放。`
}

function isOwedIn(period: Period, { periods, rows }: ParsedTaxFile) {
  const taxedMonth = payrollPeriodKey(previousPayrollPeriod(period))
  return (
    periods.some((range) => rangeIsExactlyMonth(range, taxedMonth)) &&
    rows.some(({ taxAmount }) => taxAmount)
  )
}
