/*
 * Builds the four actions of the history page: sync the missing months, import files, read one
 * month again, and clear the archive. Each hands its work to the bridge and has the shared
 * `listing` read again, so that the table follows what is stored. The two that read from the
 * portal also hold a progress text in `activity` while they wait. The two that replace or delete
 * data ask first, and end without changing anything when the answer is no.
 */
import { ref } from 'vue'
import type { HistoryPeriodSummary } from '../../../shared/payroll/history/history.ts'
import { formatPeriodZh, payrollPeriodKey } from '../../../shared/periods.ts'
import { salaryApi } from '../../bridge.ts'
import { confirmDeed, showToast, useDeed } from '../../kit/index.ts'
import type { HistoryListing } from './listing.ts'

/** The four buttons that fill or empty the archive. */
export function useHistoryActions(listing: HistoryListing) {
  /** Years of months take minutes to come from the portal. */
  const activity = ref<string>()
  // The caller has already started `work`; this only holds the text while it is pending. `finally`
  // clears the text after a failure too, and passes the answer or the error on unchanged.
  function during<Answer>(text: string, work: Promise<Answer>): Promise<Answer> {
    activity.value = text
    return work.finally(() => {
      activity.value = undefined
    })
  }

  // Both go month by month: those stored before a failure are shown too.
  const syncMissing = useDeed('同步历史工资失败', async () => {
    // `finally` calls `reload` without arguments, so the page on view is kept, and the toasts wait
    // until the reload has ended.
    const { syncedPeriods, syncedRows, warnings } = await during(
      '正在从一体化逐月读取，请稍候…',
      salaryApi.syncMissingHistorySalary(),
    ).finally(listing.reload)
    showToast(
      'success',
      syncedPeriods.length
        ? `新增 ${syncedPeriods.map(formatPeriodZh).join('、')}，完整保存 ${syncedRows} 条原始明细`
        : '所有可用月份已在本地，无需补同步',
    )
    showWarnings(warnings)
  })

  const importFiles = useDeed('导入历史工资文件失败', async () => {
    try {
      const { syncedPeriods, syncedRows, warnings } = await salaryApi.importHistorySalaryFiles()
      // Must come before the reload in `finally`, which queries with this filter. Of several
      // imported months the first in the answer is shown; with none the filter stays.
      if (syncedPeriods.length) listing.filters.month = payrollPeriodKey(syncedPeriods[0])
      showToast('success', `已从文件导入 ${syncedPeriods.length} 个月、${syncedRows} 条历史工资`)
      showWarnings(warnings)
    } finally {
      await listing.reload()
    }
  })

  const resync = useDeed('重新同步历史工资失败', async () => {
    // Taken once, before the box opens, so the month that was confirmed is the month that is read,
    // even if the filter changes meanwhile.
    const period = listing.chosenMonth
    if (!period) return showToast('warning', '请先选择需要重新同步的工资月份')
    const month = formatPeriodZh(period)
    const isConfirmed = await confirmDeed({
      title: '重新同步当前月份',
      message: `将从一体化重新读取 ${month} 的所有工资类别和全部原始字段；只有完整读取并成功入库后才会替换本地该月快照。`,
      deed: '开始重新同步',
    })
    if (!isConfirmed) return
    const { syncedPeriods, syncedRows, warnings } = await during(
      `正在从一体化读取${month}…`,
      salaryApi.resyncHistorySalaryPeriod(period),
    )
    await listing.reload()
    if (syncedPeriods.length)
      showToast('success', `${month} 已重新同步，完整保存 ${syncedRows} 条原始明细`)
    else showToast('warning', `${month} 未读取到可替换的工资明细，本地原数据未变`)
    showWarnings(warnings)
  })

  const clear = useDeed('清空历史工资失败', async () => {
    const isConfirmed = await confirmDeed({
      title: '清空历史工资',
      // Read afresh: the box must never tell of less than is lost.
      message: describeClearing(await salaryApi.listHistorySalaryPeriods()),
      deed: '确认全部清空',
      isRemoval: true,
    })
    if (!isConfirmed) return
    const { deletedPeriods, deletedRows, deletedSealedLocalPeriods } =
      await salaryApi.clearAllHistorySalary()
    // The filters go back first because the reload queries with them. Page 1 is given since the
    // old page number belonged to rows that are now deleted.
    listing.resetFilters()
    await listing.reload(1)
    const sealed = deletedSealedLocalPeriods
      ? `（含 ${deletedSealedLocalPeriods} 个本地月结封存月份，已留操作日志快照）`
      : ''
    showToast('success', `已清空 ${deletedPeriods} 个月、${deletedRows} 条历史工资明细${sealed}`)
  })

  return { activity, syncMissing, importFiles, resync, clear }
}

function describeClearing(periods: readonly HistoryPeriodSummary[]): string {
  const rows = periods.reduce((total, { rowCount }) => total + rowCount, 0)
  // A sealed month counts only if its snapshot is local, while `schoolHireClosed` counts by
  // itself. One such month is enough to replace the text that says everything can be synchronised
  // again.
  const closed = periods.filter(
    ({ sealed, snapshotSource, schoolHireClosed }) =>
      (sealed && snapshotSource === 'local') || schoolHireClosed,
  )
  const loss = closed.length
    ? `其中 ${closed.length} 个月是本地月结封存的工资档案，删除后无法从一体化同步回来。`
    : '这些月份来自一体化回补，以后可重新同步。'
  return `将清空全部历史工资数据（${periods.length} 个月、${rows} 条明细）。${loss}清空结果会通过统一同步传到另一端。`
}

function showWarnings(warnings: readonly string[]) {
  for (const warning of warnings) showToast('warning', warning)
}
