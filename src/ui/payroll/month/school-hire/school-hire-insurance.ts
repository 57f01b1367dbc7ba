/** The check of the month's declaration against regular and school-hired staff together. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import type { TemporaryPayrollReconciliationReport as Report } from '../../../../shared/temp-payroll/reconciliation.ts'
import { salaryApi } from '../../../bridge.ts'
import {
  callExclusively,
  callInBackground,
  followLatest,
  latestOnly,
  showError,
} from '../../../kit/index.ts'
import { hasTemporaryStaff, loadTemporaryStaffSwitch, refreshKey } from '../../../state/index.ts'
import { watchSyncChanges } from '../../../sync/index.ts'
import type { MonthState } from '../month-state.ts'

export type SchoolHireInsurance = ReturnType<typeof useSchoolHireInsurance>

/**
 * Keeps the ledger flag and the last report for the month on view, and lets `reconcileSchoolHire`
 * decide whether the regular reports may go ahead.
 */
export function useSchoolHireInsurance(month: MonthState) {
  const hasLedger = ref(false)
  const report = shallowRef<Report>()
  const isReconciling = ref(false)
  const declarationPath = computed(() => month.sources.social.path)
  /** One count for both, so that the report always belongs to the ledger on view. */
  const reads = latestOnly()

  /** Answers whether it is now known if the month has a ledger. */
  const loadLedger = followLatest(async (): Promise<boolean> => {
    const isLatest = reads.begin()
    const period = month.monthKey
    // A reconciliation overtaken by this read no longer clears its own flag, so it is cleared
    // here.
    isReconciling.value = false
    if (!hasTemporaryStaff.value) {
      forget()
      // The switch has three states: false is a known answer, namely no ledger, while undefined
      // means not read yet and must not let generation through.
      return hasTemporaryStaff.value === false
    }
    try {
      const view = await callInBackground(salaryApi.getTemporaryPayrollLedger, { period })
      if (!isLatest()) return false
      // Thrown into the catch below, so an answer for another month clears the state and counts as
      // unknown.
      if (view.period !== period) throw new Error('校聘本地台账返回的所属月份不一致，请刷新检测')
      hasLedger.value = view.importVersion > 0
      report.value = view.lastReconciliation?.report as Report | undefined
      return true
    } catch (error) {
      if (!isLatest()) return false
      forget()
      showError(error, '校聘本地台账读取失败')
      return false
    }
  })

  function forget() {
    hasLedger.value = false
    report.value = undefined
  }

  /** Answers whether the regular reports may be generated. */
  async function reconcileSchoolHire(): Promise<boolean> {
    const period = month.monthKey
    if (hasTemporaryStaff.value === undefined) await loadTemporaryStaffSwitch()
    // The user may have changed the month during either wait; a result for the new month must not
    // approve reports for the old one.
    if (!(await loadLedger()) || month.monthKey !== period) return false
    // Without a ledger or a declaration there is nothing to compare, which does not hold up the
    // regular reports.
    if (!hasLedger.value || !declarationPath.value) return true
    // Begun only now, because `loadLedger` counts on the same `reads` and would have outdated an
    // earlier start.
    const isLatest = reads.begin()
    isReconciling.value = true
    try {
      const answer = await month.during(
        '正在核对校聘保险…',
        callExclusively(salaryApi.reconcileTemporaryPayroll, period, declarationPath.value),
      )
      if (isLatest()) report.value = answer
      // An overtaken check answers false even if it passed, since its report is not the one on
      // view.
      return isLatest() && answer.passed
    } catch (error) {
      if (!isLatest()) return false
      report.value = undefined
      showError(error, '校聘人员核对失败')
      return false
    } finally {
      if (isLatest()) isReconciling.value = false
    }
  }

  // Runs at once on the change, so the old month's report is gone before anything can read it
  // beside the new month.
  watch(() => month.monthKey, forget, { flush: 'sync' })
  watch([() => month.monthKey, hasTemporaryStaff, refreshKey], loadLedger, { immediate: true })
  watchSyncChanges(() => true, loadLedger, console.warn)

  return reactive({ hasLedger, report, isReconciling, declarationPath, reconcileSchoolHire })
}
