/** What the buttons of a school-hired row do. */

import { shallowRef } from 'vue'
import { monthAfter, sixDigitMonth } from '../../../../shared/periods.ts'
import type { TemporaryPayrollOutputListItem as Output } from '../../../../shared/temp-payroll/outputs.ts'
import { salaryApi } from '../../../bridge.ts'
import { callExclusively, confirmDeed, showToast, useDeed } from '../../../kit/index.ts'
import { raiseRefreshKey } from '../../../state/index.ts'
import type { TemporaryPayrollPage } from '../../../temp-payroll/index.ts'
import type { MonthState } from '../month-state.ts'
import { SCHOOL_HIRE_TAB } from '../report/report-sheets.ts'
import type { ReportViewState } from '../report/report-view.ts'
import { useRunDeed } from '../runs/run-actions.ts'
import type { SchoolHireState } from './school-hire.ts'
import { pushSchoolHireVoucher } from './school-hire-push.ts'

/**
 * The caller has to mount the ledger page on the returned `reporter`. While that is null,
 * `reimburse` and `openOutputDialog` do nothing, since they reach the page through optional calls.
 */
export function useSchoolHireActions(
  month: MonthState,
  schoolHire: SchoolHireState,
  view: ReportViewState,
) {
  /** The ledger page without a body: it has the dialogs of the tax check and the outputs. */
  const reporter = shallowRef<InstanceType<typeof TemporaryPayrollPage> | null>(null)

  function openSchoolHireSheet({ id }: Output): void {
    // A locked view keeps both its chosen output and its tab.
    if (view.isLocked) return
    schoolHire.chosenId = id
    view.tab = SCHOOL_HIRE_TAB
  }

  async function showNewOutput(): Promise<void> {
    // The rows must be read again first, or the new output would not be among them. `loadOutputs`
    // keeps a read failure to itself, so the older rows are then used; without a package nothing
    // opens.
    await schoolHire.loadOutputs()
    const packages = schoolHire.rows.filter(({ hasAccountingVoucher }) => hasAccountingVoucher)
    if (packages.length) openSchoolHireSheet(packages[0])
  }

  // The target's salary month is the one before its reporting month: for 2025-03 the page is
  // opened with 2025-02 and 2025-03, in that order.
  const reimburse = useDeed('核对校聘个税失败', async () => {
    const { salaryPeriod, reportPeriod } = schoolHire.target
    await reporter.value?.openSalaryReport(salaryPeriod, reportPeriod)
  })

  // The list is read again after success, refusal and failure alike, because a push changes the
  // stored status on the way. `finally` passes the error on, so the deed can still report it.
  const pushVoucher = useRunDeed<Output>('校聘凭证推送失败', (output) =>
    pushSchoolHireVoucher(output, schoolHire.outputs).finally(schoolHire.loadOutputs),
  )

  const closeMonth = useRunDeed<Output>(
    '校聘月结失败',
    async ({ id, period, reportPeriod, version }) => {
      // Only an explicit false stops the close; an absent page yields undefined and lets it go on.
      if ((await reporter.value?.confirmLeave('校聘月结')) === false) return
      const message = `工资所属月份${sixDigitMonth(period)}（第${version}版）保存到${sixDigitMonth(reportPeriod)}历史工资信息，下一工资所属月份推进至${sixDigitMonth(monthAfter(period))}，不复制人员或工资金额；已有下月工资和保险原样保留，保险单独核对。月结后本月只读，在职工资不受影响。`
      if (!(await confirmDeed({ title: '确认校聘月结', message, deed: '确认月结' }))) return
      const closed = await month.during(
        '正在校聘月结…',
        callExclusively(salaryApi.closeTemporaryPayrollMonth, { outputId: id }),
      )
      // `useSchoolHire` does not watch the refresh key, so its list is reloaded by hand before the
      // key tells the other readers, such as the insurance check.
      await schoolHire.loadOutputs()
      raiseRefreshKey()
      // A month that was closed already is told as a success with other words, not as an error.
      showToast(
        'success',
        `${closed.alreadyClosed ? '本月已月结' : '校聘月结完成'}：历史查询月份${sixDigitMonth(closed.reportPeriod)}，下一报账月份${sixDigitMonth(closed.nextReportPeriod)}，工资所属月份${sixDigitMonth(closed.nextPeriod)}待按实际导入`,
      )
    },
  )

  const deleteOutput = useRunDeed<Output>(
    '删除校聘报账记录失败',
    async ({ id, period, reportPeriod, version }) => {
      const message = `删除${sixDigitMonth(reportPeriod)}报账月、工资所属${sixDigitMonth(period)}第${version}版的生成记录？工资数据、旧版本和原文件保留。`
      if (
        !(await confirmDeed({
          title: '删除校聘报账记录',
          message,
          deed: '删除记录',
          isRemoval: true,
        }))
      )
        return
      await callExclusively(salaryApi.deleteTemporaryPayrollOutputs, { outputId: id })
      // If the deleted output was the chosen one, its id no longer matches after this reload and
      // the view falls back to a package of the month.
      await schoolHire.loadOutputs()
      showToast('success', '校聘报账记录已删除，工资及原文件保留')
    },
  )

  function openOutputDialog({ period, version, reportPeriod }: Output) {
    return reporter.value?.openHistoricalReport({
      period,
      version,
      reportPeriod,
      document: 'salary-package',
    })
  }

  return {
    reporter,
    openSchoolHireSheet,
    showNewOutput,
    openOutputDialog,
    reimburse,
    pushVoucher,
    closeMonth,
    deleteOutput,
  }
}
