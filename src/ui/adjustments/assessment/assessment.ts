/*
 * Keeps the state of the monthly insurance assessment: the request being put together, the latest
 * preview and the list of recorded deductions. Preview, export and write go through ask, which
 * takes a turn from latestOnly and stores a current answer as the new preview; the write uses the
 * id and version kept there. A change of the request drops the preview and makes a running answer
 * stale. The recorded deductions are read on creation and again after a write or a settlement.
 */
import { computed, reactive, ref, shallowRef, watch } from 'vue'
import type { PreviewReference } from '../../../shared/adjustments/active-changes.ts'
import type {
  AssessmentBatchChoice,
  AssessmentFileChoice,
  FinalResultAction,
  InsuranceAssessmentPreview,
  InsuranceAssessmentRequest,
} from '../../../shared/adjustments/assessment/types.ts'
import { distinct } from '../../../shared/lists.ts'
import type { InsuranceFinalResult } from '../../../shared/payroll/outputs/report.ts'
import { salaryApi } from '../../bridge.ts'
import {
  askForText,
  callExclusively,
  errorMessage,
  latestOnly,
  showToast,
  useDeed,
} from '../../kit/index.ts'
import { raiseRefreshKey } from '../../state/index.ts'

export type Assessment = ReturnType<typeof useAssessment>

const EVIDENCE_QUESTIONS = {
  execute: {
    message:
      '请填写已实际扣款的凭证依据；本操作仅登记状态，不发起扣款，文件上传成功也不等于实际扣款。',
    deed: '登记实际执行',
  },
  cancel: { message: '确认该旧补扣尚未执行，填写取消依据。', deed: '取消未执行安排' },
}

/** The request as the user puts it together, and the core's last answer to it. */
export function useAssessment() {
  const request = reactive({
    mode: 'auto',
    files: [] as AssessmentFileChoice[],
    batchCode: '',
    batchSelections: {} as Record<string, string>,
    excludedIds: [] as string[],
    action: 'both',
    currentYearHistory: true,
    historyMonths: [],
    priorHandlingVerified: false,
  } satisfies InsuranceAssessmentRequest)
  const preview = shallowRef<InsuranceAssessmentPreview>()
  const isConfirmed = ref(false)
  /** These two outlive their preview, which every choice made from them drops. */
  const candidates = shallowRef(new Map<string, string>())
  const batchChoices = shallowRef<AssessmentBatchChoice[]>([])
  const results = shallowRef<InsuranceFinalResult[]>([])
  const resultsFailure = ref('')
  const calls = latestOnly()

  function dropPreview() {
    calls.begin()
    preview.value = undefined
    isConfirmed.value = false
  }
  // Watching a reactive object is deep in Vue, so a change within files or batchSelections counts
  // too.
  watch(request, dropPreview, { flush: 'sync' })

  /** An answer is shown only while the request is still the one that was sent. */
  async function ask<Value>(
    method: (value: Value) => Promise<InsuranceAssessmentPreview>,
    value: Value,
  ) {
    const isCurrent = calls.begin()
    isConfirmed.value = false
    const answer = await callExclusively(method, value)
    if (isCurrent()) preview.value = answer
    // A stale answer is returned as well, since a write that went through must still be reported.
    return answer
  }

  const picking = useDeed('选择文件失败', async () => {
    const title = '选择五险逐月核定文件（可多选，按内容识别）'
    const chosen = await salaryApi.chooseAnnualAdjustmentFiles({ title, multi: true })
    if (!chosen?.length) return
    // New files join the earlier ones, and distinct keeps a path chosen twice from being listed
    // twice.
    const paths = [...request.files.map(({ path }) => path), ...chosen.map((file) => file.filePath)]
    request.files = distinct(paths).map((path) => ({ path }))
    // Both lists outlive the preview, so new files have to clear them by hand.
    candidates.value = new Map()
    batchChoices.value = []
  })

  const previewing = useDeed('计算核定预览失败', async () => {
    const answer = await ask(salaryApi.previewInsuranceAssessment, request)
    // ask stored the answer only if it was current. The comparison by identity works because
    // preview is a shallowRef; a deep ref would hand back a proxy, which is not equal to the
    // answer.
    if (answer !== preview.value) return
    candidates.value = new Map(answer.persons.map(({ idCard, name }) => [idCard, name]))
    batchChoices.value = answer.batchChoices
  })

  const exporting = useDeed('生成核对表失败', ({ previewId, version }: PreviewReference) =>
    ask(salaryApi.exportInsuranceAssessment, { previewId, version }),
  )

  const applying = useDeed('写入失败，请重新核对', async () => {
    if (!preview.value?.canApply || !isConfirmed.value) return
    const { previewId, version } = preview.value
    const { message } = await ask(salaryApi.applyInsuranceAssessment, { previewId, version })
    showToast('success', message || '正常工资四项已保存')
    raiseRefreshKey()
    await loading.run()
  })

  const loading = useDeed('读取补扣记录失败', async () => {
    resultsFailure.value = ''
    try {
      results.value = await salaryApi.listInsuranceFinalResults()
    } catch (error) {
      // Kept for display besides the rethrow, by which useDeed learns of the failure; the results
      // read before stay.
      resultsFailure.value = errorMessage(error, '请稍后重试')
      throw error
    }
  })

  const settling = useDeed(
    '更新补扣记录失败',
    async (change: Omit<FinalResultAction, 'evidence'>) => {
      const evidence = await askForText({
        title: '已有补扣记录',
        ...EVIDENCE_QUESTIONS[change.action],
        objection: (text) => (text.trim() ? undefined : '依据不能为空'),
      })
      if (evidence === undefined) return
      await callExclusively(salaryApi.changeInsuranceFinalResult, { ...change, evidence })
      // Settling leaves the request untouched, so its watcher does not fire and the preview has to
      // be dropped here.
      dropPreview()
      raiseRefreshKey()
      await loading.run()
    },
  )

  const deeds = { picking, previewing, exporting, applying, loading, settling }
  const isBusy = computed(() => Object.values(deeds).some(({ isRunning }) => isRunning))
  const state = { request, preview, isConfirmed, candidates, batchChoices, results, resultsFailure }
  void loading.run()
  return reactive({ ...state, isBusy, ...deeds })
}
