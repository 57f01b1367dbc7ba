/** What the button 工资报账 does: scope, preprocess, its questions, and then the generation. */

import { computed, h, type Ref, reactive, ref, shallowRef } from 'vue'
import type {
  MonthlyPayrollInput,
  MonthlyPayrollWorkflowInput,
} from '../../../../shared/payroll/month/input.ts'
import {
  GENERATE_WORKFLOW_KEY,
  type MonthlyPayrollWorkflowResult,
  PREPROCESS_WORKFLOW_KEY,
} from '../../../../shared/payroll/month/month.ts'
import type { SourcePeriodInspection } from '../../../../shared/payroll/sources/sources.ts'
import type {
  SalaryWriteBackPreview,
  WriteBackSummary,
} from '../../../../shared/payroll/write-back/write-back.ts'
import type { WorkflowRunResult } from '../../../../shared/worksheets/workflows.ts'
import { salaryApi } from '../../../bridge.ts'
import { callExclusively, confirmDeed, showError, showToast, useDeed } from '../../../kit/index.ts'
import { recordWorkflowNotice } from '../../../notices/index.ts'
import { dataSourceTag } from '../labels.ts'
import type { MonthState } from '../month-state.ts'
import type { SchoolHireInsurance } from '../school-hire/school-hire-insurance.ts'
import { processedItems, type ScopeRow, scopeRows } from '../sources.ts'
import { useQuestion } from './question.ts'

export type PayrollResult = MonthlyPayrollWorkflowResult & WorkflowRunResult

export interface Scope {
  summary: string
  /** The gravest first. */
  warnings: string[]
  otherSources: string[]
  rows: ScopeRow[]
}

const PREPROCESS_FAILED = '月度工资报账预处理失败'
const GENERATE_FAILED = '月度工资报账汇总生成失败'
/**
 * Thrown when the month on view is no longer the processed one, and also when the mode or a source
 * path changed while the differences were on view.
 */
const SELECTION_CHANGED = '界面工资期或来源选择已变化，请重新预览'

/**
 * Carries one press of the button through scope, preprocessing and generation. The questions are
 * awaited in the middle of the flow, and the view or the files can change meanwhile, so the month
 * and the selection are checked again after them.
 */
export function useProcessing(month: MonthState, insurance: SchoolHireInsurance) {
  const preprocessResult = shallowRef<PayrollResult>()
  const generateResult = shallowRef<PayrollResult>()
  /** Both results are of this month, and say nothing of another that comes into view. */
  const resultMonth = ref('')
  // Reads as undefined while another month is on view. The stored value is kept, so the result
  // shows again when the user returns to its month.
  const whileInView = (result: Ref<PayrollResult | undefined>) =>
    computed(() => (month.monthKey === resultMonth.value ? result.value : undefined))
  const scopeQuestion = useQuestion<Scope>()
  const differencesQuestion = useQuestion<SalaryWriteBackPreview>()
  /** The one on view when 工资报账 was pressed. No other is processed, whatever is on view by then. */
  let processedMonth = ''

  const startPayrollProcessing = useDeed(PREPROCESS_FAILED, async () => {
    // Must be set before the scope question, which already builds an input: buildWorkflowInput
    // throws if this differs from the month on view.
    processedMonth = month.monthKey
    if (!mayProcess('不能再次进行工资报账') || !(await confirmProcessScope())) return
    month.isPreprocessing = true
    // Earlier results are replaced only after the scope was confirmed, so declining leaves them on
    // view.
    resultMonth.value = processedMonth
    preprocessResult.value = undefined
    generateResult.value = undefined
    month.showReport()
    try {
      await preprocessAndGenerate()
    } finally {
      month.isPreprocessing = false
    }
  })

  async function preprocessAndGenerate() {
    let result = await preprocess()
    let doneMessage = '月度工资报账预处理完成'
    const summary = result.monthlyPayrollWriteBack
    // Asks only if at least one mismatch can be confirmed. With none, the result goes straight on
    // to the checks below.
    if (summary?.requiresIdentityConfirmation && summary.identityConfirmableCount > 0) {
      if (!(await confirmIdentityMatch(summary)))
        return showToast('info', '已暂不继续，可核对身份证后再次预处理')
      // The workflow runs again with the consent, and this second result replaces the first for
      // the checks and the generation below.
      result = await preprocess({ confirmIdentityFallback: true })
      doneMessage = '身份确认通过，月度工资报账预处理完成'
    }
    // Refused differences come back as a result with one warning. They stop the flow here or at
    // the next check, whatever `ok` says, so no reports are generated from them.
    if (!result.ok) return showToast('error', result.warnings[0] || PREPROCESS_FAILED)
    showToast('success', doneMessage)
    if (result.warnings.length)
      return showToast('warning', '预处理存在提醒，已停止自动生成报表；请查看页面结果或系统通知')
    // Caught here to be shown as a failed generation; the surrounding deed was given the message
    // for failed preprocessing.
    await generateReports(result.monthlyPayrollWriteBack).catch((error) =>
      showError(error, GENERATE_FAILED),
    )
  }

  async function preprocess(options?: MonthlyPayrollInput) {
    const input = buildWorkflowInput(options)
    const result = await runPayrollWorkflow(
      PREPROCESS_WORKFLOW_KEY,
      input,
      '正在预处理：核对源文件和本地工资数据…',
    )
    preprocessResult.value = result
    recordWorkflowNotice(result, { isQuiet: !result.ok })
    // Not only the versions: a new file or a written difference has outdated the runs.
    await month.reloadRuns()
    return result
  }

  async function generateReports(summary?: WriteBackSummary) {
    // Checked again because the month may have been closed, or another one opened, since the
    // button was pressed.
    if (!mayProcess('不能重新生成报表')) return
    if (!(await insurance.reconcileSchoolHire()))
      return showToast(
        'warning',
        '校聘保险核对未通过或核对期间数据已变化，已停止生成；请查看核对提示后重试',
      )
    // Consent is passed on only if identities were under review and none is blocked: 2 reviewed
    // and 0 blocked give true, 2 and 1 give false, and so does a missing summary.
    const input = buildWorkflowInput({
      confirmIdentityFallback: !!summary?.identityReviewCount && !summary.identityBlockedCount,
      salaryImportFields: summary?.salaryImportFields,
      salaryImportIdCards: summary?.salaryImportIdCards,
    })
    generateResult.value = undefined
    month.showReport()
    const result = await runPayrollWorkflow(
      GENERATE_WORKFLOW_KEY,
      input,
      '正在生成报表、凭证和导入文件，并自动复核…',
    )
    generateResult.value = result
    recordWorkflowNotice(result, { isQuiet: !result.ok })
    if (!result.ok) return showToast('error', result.warnings[0] || GENERATE_FAILED)
    // The user may have moved to another month during the run, so the processed one is brought
    // back before its report is shown.
    month.monthView = processedMonth
    await showGeneratedReport(result)
    showToast('success', result.messages[0] || '月度工资报账汇总生成完成')
  }

  // The reports exist by now, so a failed reload of the runs is only logged. The newest run is
  // selected only if this report is still the one on view, which keeps a report opened meanwhile.
  async function showGeneratedReport({ monthlyPayrollReport: report }: PayrollResult) {
    month.showReport(report)
    await month.reloadRuns()
    if (month.runsFailure) console.warn('生成后刷新工资报账历史失败', month.runsFailure)
    else if (!report) await month.openNewestReport()
    else if (month.report === report) month.selectedRunId = month.newestRun?.id
  }

  /** One run of a workflow. Differences are written only after the user has seen all of them. */
  async function runPayrollWorkflow(
    key: string,
    input: MonthlyPayrollWorkflowInput,
    activity: string,
  ): Promise<PayrollResult> {
    // Built without the options, so the later comparison covers the month, the mode and the source
    // paths, but not the confirmations.
    const selection = JSON.stringify(buildWorkflowInput())
    const result: PayrollResult = await month.during(
      activity,
      callExclusively(salaryApi.runWorkflow, key, input),
    )
    const review = result.payrollWriteReview
    if (!review) return result
    if (!(await differencesQuestion.ask(review)))
      return { ...result, warnings: ['已取消，未写入工资差异'] }

    // Looks for files once more after the box was answered. If a source path or the mode has
    // changed, the comparison throws, and nothing is written for a selection the user was not
    // shown.
    await month.detectSources()
    if (JSON.stringify(buildWorkflowInput()) !== selection) throw new Error(SELECTION_CHANGED)
    // Repeats the first input, options included, and adds the token of the review that was just
    // accepted.
    const monthlyPayroll = { ...input.monthlyPayroll, payrollReviewToken: review.token }
    return month.during(
      `正在写入 ${review.rows.length} 项工资差异…`,
      callExclusively(salaryApi.runWorkflow, key, { monthlyPayroll }),
    )
  }

  function buildWorkflowInput(options?: MonthlyPayrollInput): MonthlyPayrollWorkflowInput {
    const { dataSourceMode, period, sources, monthKey } = month
    if (monthKey !== processedMonth) throw new Error(SELECTION_CHANGED)
    // The salary path is left out in any mode but 'salary-workbook', even if a file was found. The
    // options come last and therefore override what is derived from the month.
    return {
      monthlyPayroll: {
        salaryWorkbookPath: dataSourceMode === 'salary-workbook' ? sources.salary.path : undefined,
        socialSecurityWorkbookPath: sources.social.path,
        taxWorkbookPath: sources.tax.path,
        furtherTaxWorkbookPaths: sources.furtherTaxPaths,
        ...period,
        processScope: sources.social.path ? 'salary-social' : 'salary',
        dataSourceMode,
        ...options,
      },
    }
  }

  async function confirmProcessScope(): Promise<boolean> {
    // The sources are looked up first, so that the scope names the files that are there now.
    // Without a data source mode the flow ends silently.
    await month.detectSources()
    const { dataSourceMode, sources } = month
    if (!dataSourceMode) return false
    const input = buildWorkflowInput()
    let inspection: SourcePeriodInspection = {}
    try {
      inspection = await month.during(
        '正在核对源文件的月份…',
        salaryApi.inspectMonthlyPayrollSourcePeriods(input),
      )
    } catch (error) {
      showError(error, '源文件的月份校验失败')
      return false
    }
    const items = processedItems(sources).join('、')
    // Warnings about the files' months do not block: they are shown and the user decides. Only a
    // check that throws ends the flow before the question.
    return scopeQuestion.ask({
      summary: `权威来源：${dataSourceTag(dataSourceMode).label}；本次将处理：${items}`,
      warnings: inspection.warnings ?? [],
      otherSources: inspection.otherSources ?? [],
      rows: scopeRows(dataSourceMode, sources, inspection),
    })
  }

  function mayProcess(refusalWhenClosed: string): boolean {
    if (month.isProcessable) return true
    if (month.isCurrentMonth) showToast('warning', `${month.title}已月结，${refusalWhenClosed}`)
    else showToast('warning', '工资报账只能处理当月业务，请切回当前月份')
    return false
  }

  return reactive({
    preprocessResult: whileInView(preprocessResult),
    generateResult: whileInView(generateResult),
    scopeQuestion,
    differencesQuestion,
    startPayrollProcessing,
  })
}

async function confirmIdentityMatch(summary: WriteBackSummary): Promise<boolean> {
  // A single blocked identity refuses the whole confirmation without a question, even if others
  // could be confirmed.
  if (summary.identityBlockedCount > 0) return false
  const examples = summary.identityReviewExamples.map((example) => `- ${example}`)
  const lines = [
    `发现 ${summary.identityConfirmableCount} 条工资表与本地工资数据身份证不一致，但姓名唯一匹配。确认后系统会记住这些身份匹配关系，以后工资导入、补发工资和复核都会按同一人处理；不会自动修改原始身份证号。`,
    ...(examples.length ? ['', '示例：', ...examples] : []),
  ]
  return confirmDeed({
    title: '确认身份匹配',
    message: h('p', { class: 'wide-message' }, lines.join('\n')),
    deed: '确认并继续',
    cancel: '先不继续',
  })
}
