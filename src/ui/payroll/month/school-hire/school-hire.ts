/** What the page knows of the school-hired staff in the month on view. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { mergeSchoolHireIntoRegularSheets } from '../../../../shared/payroll/outputs/school-hire-sheets.ts'
import type { PrintableSheet } from '../../../../shared/print/jobs.ts'
import type {
  SchoolHireOutputBundle,
  TemporaryPayrollOutputListItem,
} from '../../../../shared/temp-payroll/outputs.ts'
import { salaryApi } from '../../../bridge.ts'
import { callInBackground, errorMessage, latestOnly } from '../../../kit/index.ts'
import { hasTemporaryStaff, loadTemporaryStaffSwitch } from '../../../state/index.ts'
import type { MonthState } from '../month-state.ts'
import { historyRowsOf, reimbursementTarget, salarySheetRequest } from './school-hire-outputs.ts'

export type SchoolHireState = ReturnType<typeof useSchoolHire>

/**
 * State flows one way: the outputs are narrowed to the month, one of them is selected, its
 * vouchers are read into `bundle`, and `merged` adds these to the regular sheets. The watchers at
 * the end start the reads for outputs and vouchers; the salary sheet is read only when
 * `loadPrintSheet` is called.
 */
export function useSchoolHire(month: MonthState) {
  const outputs = shallowRef<TemporaryPayrollOutputListItem[]>([])
  const areOutputsRead = ref(false)
  const outputsFailure = ref('')
  const outputsOfMonth = computed(() =>
    outputs.value.filter(({ reportPeriod }) => reportPeriod === month.monthKey),
  )
  // Not cleared when the month changes: an id that is not in the new month finds nothing, and the
  // fallback applies.
  const chosenId = ref<number>()
  /** The output that the report view uses: the user's choice, else the month's newest package. */
  const selected = computed(() => {
    // The user's choice may be a plain export or outdated. The fallback takes packages only, first
    // one that is not outdated, then the first of any.
    const packages = outputsOfMonth.value.filter(({ hasAccountingVoucher }) => hasAccountingVoucher)
    return (
      outputsOfMonth.value.find(({ id }) => id === chosenId.value) ??
      packages.find(({ outdated }) => !outdated) ??
      packages.at(0)
    )
  })
  const bundle = shallowRef<SchoolHireOutputBundle>()
  const bundleFailure = ref('')
  const printSheet = shallowRef<PrintableSheet>()
  // Each kind of read has its own count, so that a new read of one kind does not discard a running
  // read of another.
  const [outputReads, bundleReads, sheetReads] = Array.from({ length: 3 }, latestOnly)

  /** Vouchers that cannot be merged leave the regular sheets as they are. */
  const merged = computed(() => {
    const regular = month.report?.sheets ?? []
    try {
      return {
        sheets: bundle.value ? mergeSchoolHireIntoRegularSheets(regular, bundle.value) : regular,
        refusal: '',
      }
    } catch (error) {
      return { sheets: regular, refusal: errorMessage(error, '读取校聘凭证失败') }
    }
  })

  const failure = computed(() => bundleFailure.value || merged.value.refusal)
  /** An outdated voucher is still shown and exported; only the user can say whether it is meant. */
  const warning = computed(() => {
    // In a closed month an outdated voucher gives no warning. A failure goes before the warning
    // about age.
    const isOutdated = bundle.value && selected.value?.outdated && !selected.value.monthClosed
    return failure.value || (isOutdated ? '该校聘凭证已过期，请重新生成' : '')
  })

  async function loadOutputs(): Promise<void> {
    // Once it is known, this is called again.
    if (hasTemporaryStaff.value === undefined) return loadTemporaryStaffSwitch()
    const isLatest = outputReads.begin()
    try {
      // Without such staff the empty list counts as read, with no request made.
      const answer = hasTemporaryStaff.value
        ? await callInBackground(salaryApi.listTemporaryPayrollOutputs)
        : []
      if (!isLatest()) return
      outputs.value = answer
      areOutputsRead.value = true
      outputsFailure.value = ''
    } catch (error) {
      // The outputs read earlier stay on view beside the message.
      if (isLatest()) outputsFailure.value = errorMessage(error, '读取校聘历史报表失败')
    }
  }

  async function loadBundle(output?: TemporaryPayrollOutputListItem) {
    const isLatest = bundleReads.begin()
    bundleFailure.value = ''
    // Vouchers of another output are dropped before the wait, so they are not merged under the new
    // selection. For the same output they stay in place while being read again.
    if (bundle.value?.outputId !== output?.id) bundle.value = undefined
    // The count has already moved on, so choosing a plain export also discards a voucher read that
    // is still running.
    if (!output?.hasAccountingVoucher) return
    try {
      const answer = await callInBackground(salaryApi.getTemporaryPayrollOutputBundle, output.id)
      if (
        (['period', 'reportPeriod', 'version'] as const).some((key) => answer[key] !== output[key])
      )
        throw new Error('校聘报表月份或版本不一致，请刷新')
      // An output's vouchers never change, and a new object would start every preview again.
      if (isLatest()) bundle.value ??= answer
    } catch (error) {
      if (!isLatest()) return
      bundle.value = undefined
      bundleFailure.value = errorMessage(error, '读取校聘凭证失败')
    }
  }

  /** Reads the selected output's salary sheet, unless it is there. */
  async function loadPrintSheet(): Promise<void> {
    const output = selected.value
    if (!output || printSheet.value) return
    const isLatest = sheetReads.begin()
    const answer = await callInBackground(
      salaryApi.getTemporaryPayrollReportHtml,
      salarySheetRequest(output),
    )
    // Failures are thrown to the caller here, not kept in a field as for the other two reads.
    if (!answer.printSheet || answer.period !== output.period || answer.version !== output.version)
      throw new Error('校聘工资表版本或打印数据不完整，请重新读取')
    if (isLatest()) printSheet.value = answer.printSheet
  }

  // Each reload of the list brings new objects, so this also runs when the same output stays
  // selected; the id check in `loadBundle` keeps that from clearing the vouchers.
  watch(selected, loadBundle)
  watch(
    () => selected.value?.id,
    () => {
      // Begun without a read to follow, only to outdate one that is running. The watcher acts at
      // once, so `loadPrintSheet` called right after a new choice does not take the old sheet for
      // the new one.
      sheetReads.begin()
      printSheet.value = undefined
    },
    { flush: 'sync' },
  )
  // Waits until the runs have loaded, and runs again once the staff switch becomes known, which
  // `loadOutputs` relies on when it returns early.
  watch([() => month.runsLoading, hasTemporaryStaff], ([isLoading]) => isLoading || loadOutputs())

  // `rows` covers the month on view, but `target` needs the outputs of all months, since a later
  // close moves it on.
  return reactive({
    rows: computed(() => historyRowsOf(outputsOfMonth.value)),
    target: computed(() => reimbursementTarget(outputs.value, month.monthKey)),
    outputs,
    areOutputsRead,
    outputsFailure,
    chosenId,
    selected,
    printSheet,
    sheets: computed(() => merged.value.sheets),
    bundleFailure: failure,
    warning,
    loadOutputs,
    loadPrintSheet,
  })
}
