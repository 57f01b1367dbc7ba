/** What the buttons of a run do to it. */

import { reactive, ref } from 'vue'
import {
  describeRunImportFiles,
  RUN_OUTPUT_FILES,
  type RunImportFiles,
} from '../../../../shared/payroll/runs/run-files.ts'
import {
  type MonthlyPayrollRun,
  type MonthlyPayrollRunListItem,
  runCloseObstacle,
} from '../../../../shared/payroll/runs/runs.ts'
import { formatPeriodZh, samePeriod } from '../../../../shared/periods.ts'
import { salaryApi } from '../../../bridge.ts'
import {
  callExclusively,
  confirmDeed,
  localTime,
  showError,
  showNotice,
  showToast,
} from '../../../kit/index.ts'
import type { MonthState } from '../month-state.ts'
import { leftFilesNotice, monthClosedMessage } from './runs.ts'

/**
 * Every deed has its own busy mark from `useRunDeed`, so a running close does not mark the delete
 * button of the same run as busy.
 */
export function useRunActions(month: MonthState) {
  const closePayrollMonth = useRunDeed('月结失败', async (run) => {
    // An obstacle is shown as a warning and ends the deed before the user is asked anything.
    const obstacle = runCloseObstacle(run)
    if (obstacle) return showToast('warning', obstacle)
    const message = `${run.year}年${run.month}月结后，本月不能再报账或重新生成报表。`
    if (!(await confirmDeed({ title: '工资月结', message, deed: '确认月结' }))) return
    const closed = await month.during(
      '正在月结：封存本月工资，归档文件…',
      callExclusively(salaryApi.archiveMonthlyPayrollRun, run.id),
    )
    showToast('success', monthClosedMessage(closed))
    await showAfresh(closed.run)
    // Comes last, so that the notice about files left behind stands over a page that already shows
    // the closed run.
    if (closed.leftFiles?.length)
      await showNotice('warning', '有文件未归档', leftFilesNotice(closed.leftFiles))
  })

  const cancelPayrollMonthClose = useRunDeed('反月结失败', async (run) => {
    // Read once before the dialog and the call, so that the question and the closing message speak
    // of the same kind of reversal.
    const isIncomplete = run.canCancelIncompleteMonthClose
    const isConfirmed = await confirmDeed({
      title: '反月结',
      message: isIncomplete
        ? `撤销 ${formatPeriodZh(run)} 未完成的月结：保留当前工资数据，撤回这次产生的历史快照。之后请核对并重新生成报表。`
        : `反月结 ${formatPeriodZh(run)} 后该月解锁，源文件放回监控文件夹，三张工资表恢复到该月。月结后改过数据的会被拒绝。`,
      deed: '确认反月结',
      cancel: '保留月结',
      isRemoval: true,
    })
    if (!isConfirmed) return
    const reopened = await month.during(
      '正在撤销月结…',
      callExclusively(salaryApi.cancelMonthlyPayrollMonthClose, run.id),
    )
    showToast('success', isIncomplete ? '已撤销未完成月结，请核对并重新生成报表' : '已反月结')
    await showAfresh(reopened)
  })

  const deletePayrollRun = useRunDeed('删除历史记录失败', async (run) => {
    const isConfirmed = await confirmDeed({
      title: '删除历史记录',
      message: `记录 #${run.id}（生成于 ${localTime(run.createdAt)}）\n只删除这条历史记录，不会删除已导出的 Excel 文件。`,
      deed: '删除',
      isRemoval: true,
    })
    // A false answer from the deletion ends the deed quietly: no success message, and the open
    // report stays.
    if (!isConfirmed || !(await salaryApi.deleteMonthlyPayrollRun(run.id))) return
    showToast('success', '历史记录已删除')
    // Its report must not be printed under the name of the run that takes its place.
    const wasOpen = month.chosenRunId === run.id
    // `wasOpen` was noted before the list is loaded again, so the last step still knows whether a
    // report has to take the place of the deleted one.
    if (wasOpen) month.showReport()
    await month.reloadRuns()
    if (wasOpen) await month.openNewestReport()
  })

  const regenerateImportFiles = useRunDeed('重出导入文件失败', async (run) => {
    const { items, message, outputDir } = await exportImportFiles(run)
    // Files that could not be made do not fail the deed: each one's label and reason are joined to
    // the message, which then appears as a warning without the output folder.
    const reasons = items
      .filter(({ outcome }) => outcome === 'unavailable')
      .map(({ label, reason }) => `${label}：${reason}`)
    if (reasons.length) showToast('warning', `${message}。${reasons.join('；')}`)
    else showToast('success', `${message}，输出目录 ${outputDir}`)
  })

  /** A close and its reversal also move the source files. */
  async function showAfresh(run: MonthlyPayrollRun) {
    // Both run side by side. A failed search for source files is only logged, while a failed
    // reload of the runs ends the deed with an error.
    await Promise.all([month.reloadRuns(), month.detectSources().catch(console.warn)])
    // It takes a while: who has gone on to another month stays there.
    if (samePeriod(run, month.period)) await month.openRunReport(run)
  }

  return { closePayrollMonth, cancelPayrollMonthClose, deletePayrollRun, regenerateImportFiles }
}

/** Makes the files that this PC lacks. After a failure the push goes on with what there is. */
export async function refreshImportFilesBeforePush(run: MonthlyPayrollRunListItem): Promise<void> {
  const hasFiles = run.insuranceImportPath && run.voucherImportPath && run.salaryImportPath
  // A run with a report snapshot is exported anew even when all three paths are known. Without a
  // snapshot, one missing path is enough to export.
  if (!run.hasReportSnapshot && hasFiles) return
  try {
    const { items, hasNewDeductions } = await exportImportFiles(run)
    const rebuilt = items.filter(({ outcome }) => outcome === 'rebuilt')
    // Stays silent unless the answer reports new deductions and at least one file was rebuilt.
    if (hasNewDeductions && rebuilt.length)
      showToast('success', `已从报表快照重出导入文件：${describeRunImportFiles(rebuilt)}`)
  } catch (error) {
    console.warn('重出一体化导入文件失败', error)
  }
}

/** Like `useDeed`, but `runId` tells whose button is busy; those of other runs stay usable. */
export function useRunDeed<Run extends { id: number } = MonthlyPayrollRunListItem>(
  fallback: string,
  work: (run: Run) => Promise<unknown>,
) {
  const runId = ref<number>()
  async function start(run: Run): Promise<void> {
    // A second click on the same run is ignored while its deed is under way.
    if (runId.value === run.id) return
    runId.value = run.id
    try {
      await work(run)
    } catch (error) {
      // The error ends here as a message, so a button can call `start` without catching anything.
      showError(error, fallback)
    } finally {
      // Another run may have taken over the mark meanwhile: if 3 starts, then 5, the end of 3 must
      // leave 5 marked as busy.
      if (runId.value === run.id) runId.value = undefined
    }
  }
  return reactive({ runId, start })
}

/** The run on the page takes over the paths of the answer. */
async function exportImportFiles(run: MonthlyPayrollRun): Promise<RunImportFiles> {
  const files = await salaryApi.exportMonthlyPayrollImportFiles(run.id)
  // Changes the given run in place. A path missing from the answer keeps its former value, so a
  // partial export does not wipe out known files.
  for (const { member } of Object.values(RUN_OUTPUT_FILES))
    run[member] = files[member] || run[member]
  return files
}
