/*
 * Holds the state behind the annual social insurance and housing fund steps: which source files
 * count, then preview, export and write. useMaterials merges the user's choices with the detected
 * files into one request, and useWizard sends that request and keeps the answer. The preview's id
 * and version go into the export, and those of the export's result into the write. One latestOnly
 * counter runs through the three calls, and a change of the request makes a waiting answer stale.
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { batchChoiceKey } from '../../../shared/adjustments/annual/plan.ts'
import type {
  AnnualAdjustmentExportResult,
  AnnualAdjustmentPreview,
} from '../../../shared/adjustments/annual/types.ts'
import type { ExcelFileChoice } from '../../../shared/adjustments/files.ts'
import type { AnnualAdjustmentSourceDetection } from '../../../shared/import-folder/import-watcher.ts'
import type { DataSourceMode } from '../../../shared/payroll/month/input.ts'
import { salaryApi } from '../../bridge.ts'
import {
  callExclusively,
  callInBackground,
  latestOnly,
  showToast,
  useDeed,
} from '../../kit/index.ts'
import { hasPermission, raiseRefreshKey, refreshKey } from '../../state/index.ts'

export type Wizard = ReturnType<typeof useWizard>
export type Materials = ReturnType<typeof useMaterials>

/** What the user chose counts before what lies in the import folder. */
export function useMaterials(detected: () => AnnualAdjustmentSourceDetection | undefined) {
  const mayReadMode = hasPermission('payroll.edit')
  // Who may only look works from a workbook.
  const mode = ref<DataSourceMode | undefined>(mayReadMode ? undefined : 'salary-workbook')
  const skipsHousing = ref(false)
  const chosen = reactive<{ salary?: ExcelFileChoice; housing?: ExcelFileChoice }>({})

  const request = computed(() => {
    const salary = chosen.salary?.filePath ?? detected()?.salaryWorkbookPath
    const housing = chosen.housing?.filePath ?? detected()?.housingAccountWorkbookPath
    // A path that the mode or the housing switch rules out is left undefined. Choosing a salary
    // workbook outside workbook mode therefore leaves the request's text as it was, and the
    // preview stays.
    return {
      dataSourceMode: mode.value,
      includeHousing: !skipsHousing.value,
      salaryWorkbookPath: mode.value === 'salary-workbook' ? salary : undefined,
      housingAccountWorkbookPath: skipsHousing.value ? undefined : housing,
      socialBaseTemplatePath: detected()?.socialBaseTemplateWorkbookPath,
    }
  })

  async function readMode(): Promise<DataSourceMode> {
    const { dataSourceMode } = await callInBackground(salaryApi.getMonthlyPayrollSettings)
    mode.value = dataSourceMode
    return dataSourceMode
  }
  // The preview asks again where this has failed.
  if (mayReadMode) watch(refreshKey, () => readMode().catch(console.warn), { immediate: true })

  return reactive({
    skipsHousing,
    request,
    readMode,
    salaryName: computed(() => chosen.salary?.fileName ?? detected()?.salaryWorkbookName),
    housingName: computed(() => chosen.housing?.fileName ?? detected()?.housingAccountWorkbookName),
    warnings: computed(() =>
      mode.value === 'salary-workbook' && !request.value.salaryWorkbookPath
        ? ['工资表模式需要本月工资表：请选择工资表，或到「系统设置 → 工资设置」改用本地工资数据']
        : [],
    ),
    choosing: useDeed('选择文件失败', async (kind: keyof typeof chosen, title: string) => {
      const files = await salaryApi.chooseAnnualAdjustmentFiles({ title, multi: false })
      // A cancelled or empty choice keeps the earlier file.
      if (files?.length) chosen[kind] = files[0]
    }),
  })
}

/** A preview or a result never outlives the materials that it was made from. */
export function useWizard(materials: Materials) {
  const preview = shallowRef<AnnualAdjustmentPreview>()
  const result = shallowRef<AnnualAdjustmentExportResult>()
  const batchChoices = ref<Record<string, string>>({})
  const isConfirmed = ref(false)
  const calls = latestOnly()

  function reset() {
    // Beginning a turn without using it is what makes answers still under way stale.
    calls.begin()
    preview.value = undefined
    result.value = undefined
    isConfirmed.value = false
  }
  // Comparing the JSON text lets a recomputed request with equal values pass without a reset. The
  // sync flush clears the state within the change itself, so a turn begun right after it is not
  // cancelled by a late reset.
  watch(() => JSON.stringify(materials.request), reset, { flush: 'sync' })

  const previewing = useDeed('预览社保基数失败', async () => {
    // The mode is read before calls.begin: readMode may change the request, and the reset that
    // follows would make this preview's own turn stale. The warnings, too, depend on the mode.
    const dataSourceMode = materials.request.dataSourceMode ?? (await materials.readMode())
    if (materials.warnings.length) return showToast('warning', materials.warnings[0])
    const isCurrent = calls.begin()
    const request = { ...materials.request, dataSourceMode }
    const answer = await callExclusively(salaryApi.previewSocialInsuranceBase, request)
    if (!isCurrent()) return
    // reset leaves these choices alone; here the defaults of the new preview replace them.
    batchChoices.value = Object.fromEntries(
      answer.manualChanges.map((change) => [batchChoiceKey(change), change.defaultBatchCode]),
    )
    preview.value = answer
  })

  const exporting = useDeed('生成社保、公积金文件失败', async (shown: AnnualAdjustmentPreview) => {
    const { previewId, version, manualChanges } = shown
    const batchSelections = manualChanges.map(({ idCard, fieldName }) => {
      const batchCode = batchChoices.value[batchChoiceKey({ idCard, fieldName })]
      return { idCard, fieldName, batchCode }
    })
    const isCurrent = calls.begin()
    try {
      const request = { previewId, version, batchSelections }
      const answer = await callExclusively(salaryApi.exportSocialInsuranceBase, request)
      if (!isCurrent()) return
      result.value = answer
      showToast('success', answer.message)
    } catch (error) {
      // After a failed export the preview has to be made again. If a newer turn has begun, its
      // state is left alone.
      if (isCurrent()) reset()
      throw error
    }
  })

  const applying = useDeed('写入失败，请重新核对', async () => {
    if (!result.value?.canApply || !isConfirmed.value) return
    const { previewId, version } = result.value
    const isCurrent = calls.begin()
    try {
      const request = { previewId, version }
      const answer = await callExclusively(salaryApi.applySocialInsuranceBase, request)
      // The write has taken place even if the materials changed meanwhile, so the message and the
      // refresh do not depend on isCurrent; only the shown result does.
      if (isCurrent()) result.value = answer
      showToast('success', answer.message)
      raiseRefreshKey()
    } finally {
      // A further write, also after a failure, needs a new tick.
      isConfirmed.value = false
    }
  })

  const step = computed(() => (result.value ? 2 : preview.value ? 1 : 0))
  const state = { preview, result, step, batchChoices, isConfirmed }
  return reactive({ ...state, previewing, exporting, applying, reset })
}
