/** The way to a month's reimbursement: the tax is checked first, then the package is made. */

import { computed, reactive, ref, shallowRef } from 'vue'
import { sixDigitMonth } from '../../shared/periods.ts'
import { defaultReportPrintProfile } from '../../shared/print/profiles.ts'
import type { TemporaryPayrollOutputRequest } from '../../shared/temp-payroll/outputs.ts'
import {
  needsAcknowledgement,
  type TemporaryTaxReview,
} from '../../shared/temp-payroll/tax-review.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, showToast } from '../kit/index.ts'
import type { Editor } from './editor.ts'
import type { Ledger } from './ledger.ts'
import { buildOutputRequest } from './output.ts'

export type TaxCheck = ReturnType<typeof useTaxCheck>

/**
 * Runs in two steps. `openSalaryReport` loads the month and has its tax checked, which fills
 * `review` and so opens the dialog; `confirmTaxAndGenerate` sends the same request back with the
 * user's decisions.
 */
export function useTaxCheck(ledger: Ledger, editor: Editor, onOutputCreated: () => void) {
  /** While the dialog is open. */
  const review = shallowRef<TemporaryTaxReview>()
  const ticked = ref<number[]>([])
  const isAcknowledged = ref(false)
  const isBusy = computed(() => ledger.activity.value === 'tax')
  // Blockers cannot be acknowledged away; the tick helps only with a review that asks for it.
  const mayConfirm = computed(
    () =>
      !!review.value &&
      !review.value.blockers.length &&
      (isAcknowledged.value || !needsAcknowledgement(review.value)),
  )
  // Kept from the check to the confirmation, so that the package is made for the very version
  // whose tax was checked.
  let request: TemporaryPayrollOutputRequest | undefined

  async function openSalaryReport(salaryPeriod: string, reportPeriod: string): Promise<void> {
    if (isBusy.value || review.value) return
    if (!(await editor.confirmLeave('打开校聘工资报账'))) return
    if (!(await ledger.loadLedger(salaryPeriod))) {
      // Loading also answers false when a newer load has overtaken it; `loadError` is then empty
      // and nothing is said.
      if (ledger.notices.loadError) showToast('error', ledger.notices.loadError)
      return
    }
    if (!ledger.view.value?.rows.length)
      return showToast(
        'warning',
        `${sixDigitMonth(salaryPeriod)} 待导入或录入实际校聘工资；保险资料不能代替工资`,
      )
    const layout = defaultReportPrintProfile('temporary-payroll')
    const built = buildOutputRequest(ledger, editor, {
      document: 'salary-package',
      reportPeriod,
      includeEmployer: false,
      paper: 'a4',
      layout,
    })
    if (!built || !ledger.props.canExport) return
    await ledger.whileBusy('tax', '核对校聘个税失败', async () => {
      // Comes first, because a failed check must leave the dialog closed and the earlier request
      // untouched.
      review.value = await callExclusively(salaryApi.previewTemporaryPayrollTax, built)
      request = built
      // All differences start out ticked; the user unticks those not to be applied.
      ticked.value = review.value.differences.map(({ rowIndex }) => rowIndex)
      isAcknowledged.value = false
    })
  }

  async function confirmTaxAndGenerate(): Promise<void> {
    if (!review.value || !request || !mayConfirm.value) return
    const confirmation = {
      ...request,
      taxReviewId: review.value.reviewId,
      selectedTaxRowIndexes: ticked.value,
      confirmUnmatched: isAcknowledged.value,
    }
    const isDone = await ledger.whileBusy('tax', '生成校聘工资报账失败', async () => {
      await callExclusively(salaryApi.generateTemporaryPayrollAccounting, confirmation)
      // Reached only after success: when generating fails, the dialog stays open with its ticks
      // for another try.
      close()
      // A failed reload does not throw but sets `loadError`, so the finished package is still
      // announced.
      await ledger.loadLedger()
      return true
    })
    if (!isDone) return
    // Waits until `whileBusy` has ended, as listeners may answer with a refresh.
    ledger.announceChange()
    onOutputCreated()
    showToast('success', '已生成校聘工资表、报销凭证和记账凭证。')
  }

  function close() {
    // Clearing the review is enough: confirming needs one, and the next check sets request and
    // ticks anew.
    review.value = undefined
  }

  return reactive({
    review,
    ticked,
    isAcknowledged,
    isBusy,
    mayConfirm,
    openSalaryReport,
    confirmTaxAndGenerate,
    close,
  })
}
