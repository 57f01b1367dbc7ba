/** Hands the import folder's files to the core's recognition queue, and follows what comes of them. */

import { onUnmounted, reactive, shallowRef } from 'vue'
import type {
  InvoiceFileDetectedEvent,
  InvoiceFileResult,
  InvoiceQueueItemResult,
  InvoiceQueueProgress,
  RegisterLineIssue,
  RegisterWorkbookResult,
} from '../../../shared/invoices/intake.ts'
import { textOf } from '../../../shared/reimbursement/tables.ts'
import { api } from '../../bridge.ts'
import { callInBackground, showToast } from '../../kit/index.ts'
import type { InvoiceRegister } from '../register.ts'
import { quietly } from '../requests.ts'
import type { PendingFileEntry, PendingInvoiceFiles } from './files.ts'

/** A stored result of these kinds may come out differently now; any other is the user's to handle. */
const RETRIED_STATUSES = ['AUTO_LOCAL_VERIFIED', 'PENDING_PAYEE']
/**
 * Each new result starts this wait again, so the notice follows the last one of a run by 1.5
 * seconds.
 */
const SUMMARY_DELAY_MS = 1500
const SKIPPED_LINES_SHOWN_MS = 10_000

/** Listens for as long as the calling component lives. */
export function useRecognitionQueue(register: InvoiceRegister, pending: PendingInvoiceFiles) {
  const progress = shallowRef<InvoiceQueueProgress>()
  const summary = createSummaryNotice()
  // The component may be unmounted while `start` is still waiting. Without this flag, the
  // detection listener would then be added after the unmount hook had taken listeners off, and
  // would stay.
  let isAlive = true

  async function start() {
    // Restoring replaces the whole list, so it has to finish before detected files are added; an
    // entry put in earlier would be overwritten.
    await restorePendingQueue()
    const isWatching = await quietly(callInBackground(api.invoice.startWatch))
    if (isWatching && isAlive) api.invoice.onFileDetected(addDetectedFile)
  }

  async function restorePendingQueue() {
    const scan = await quietly(callInBackground(api.invoice.scanWatchDir))
    // Without a scan the list stays as it is and nothing is enqueued, but `start` still goes on to
    // watch the folder.
    if (!scan) return
    const records = (await quietly(callInBackground(api.invoice.getPendingFiles)))?.data ?? []
    // Records are struck off as their files turn up, and those left over are listed as missing.
    // With files a and b and records for a and c, the list becomes c (missing), a, b. A record
    // whose size differs is struck off too, but its contents are not used.
    const unclaimed = new Map(records.map((record) => [record.path, record]))
    const files = scan.data.map((file): PendingFileEntry => {
      const record = unclaimed.get(file.path)
      unclaimed.delete(file.path)
      // The record may be that of an earlier file of this name.
      return record?.size === file.size ? { ...record, ...file } : file
    })
    const missing = [...unclaimed.values()].map((record) => ({ ...record, missing: true }))
    pending.setPendingFiles([...missing, ...files])
    // Runs after the list is set, so that results find an entry to update. Missing files are not
    // enqueued.
    for (const { path, parsedData } of files)
      if (!parsedData || RETRIED_STATUSES.includes(textOf(parsedData.import_status))) enqueue(path)
  }

  function addDetectedFile(file: InvoiceFileDetectedEvent) {
    // A missing entry does not stop a file that has come back: prependPendingFile drops the old
    // entry of that path and puts the new one on top.
    if (pending.pendingFiles.some(({ path, missing }) => path === file.path && !missing)) return
    pending.prependPendingFile(file)
    enqueue(file.path)
  }

  function applyQueueItemResult(result: InvoiceQueueItemResult) {
    if (!('movedTo' in result)) return applyFileResult(result)
    if (result.status === 'excel-imported') void register.refresh({ keepsTicks: true })
    tellOfWorkbook(result)
  }

  // Registered and duplicate files leave the list; the other two kinds stay, with the reason on
  // their entry. An error leaves parsedData untouched, so a file that had none is parsed again
  // when the user opens it.
  function applyFileResult(result: InvoiceFileResult) {
    const { filePath, reason } = result
    switch (result.status) {
      case 'auto-saved':
        // Not awaited: the entry leaves the list at once, and only the removal of its record is
        // still under way.
        void pending.removePendingFile(filePath)
        register.add(result.invoiceData)
        return summary.count('registered')
      case 'duplicate':
        void pending.removePendingFile(filePath)
        return showToast('warning', reason || '重复发票已跳过')
      case 'manual-needed':
        pending.updatePendingFile(filePath, {
          parse_type: 'warning',
          parse_reason: reason || '需手工处理',
          parsedData: result.parsedData,
        })
        return summary.count('manual')
      case 'error':
        pending.updatePendingFile(filePath, {
          parse_type: 'danger',
          parse_reason: reason || '识别失败',
        })
    }
  }

  // These two listeners are set up before `start` can enqueue anything, so no result of its files
  // comes too early to be heard.
  api.invoice.onProcessProgress((latest) => {
    progress.value = latest
  })
  api.invoice.onProcessItemDone(applyQueueItemResult)
  onUnmounted(() => {
    isAlive = false
    // Drops a summary still waiting to be shown, so it does not appear after the component is
    // gone.
    summary.cancel()
    api.invoice.offFileDetected()
    api.invoice.offProcessProgress()
    api.invoice.offProcessItemDone()
  })
  return reactive({ progress, start })
}

function enqueue(path: string) {
  void quietly(callInBackground(api.invoice.enqueueProcess, path))
}

/** One notice for all the results that follow each other closely. */
function createSummaryNotice() {
  let counts = { registered: 0, manual: 0 }
  let timer: ReturnType<typeof setTimeout> | undefined

  function show() {
    const { registered, manual } = counts
    // A count of 0 yields 0 instead of a text and is filtered out below. With 3 registered and 0
    // manual, the notice says only “3 张已自动入库”.
    const parts = [registered && `${registered} 张已自动入库`, manual && `${manual} 张需手工处理`]
    showToast('success', parts.filter(Boolean).join('，'))
    counts = { registered: 0, manual: 0 }
  }

  return {
    count(kind: keyof typeof counts) {
      counts[kind] += 1
      clearTimeout(timer)
      timer = setTimeout(show, SUMMARY_DELAY_MS)
    },
    cancel: () => clearTimeout(timer),
  }
}

/**
 * One workbook can bring several notices. Those about further sheets and tables come before the
 * check for a skipped workbook, so they are given even when nothing was imported.
 */
function tellOfWorkbook(result: RegisterWorkbookResult) {
  if (result.status === 'excel-error')
    return showToast('error', result.reason || '发票登记表格导入失败')
  const { sheetName, importedCount, skippedCount, missingDateCount } = result
  const { incompleteLines = [], dateIssues, furtherSheets = [], furtherTables = [] } = result
  if (furtherSheets.length) {
    const names = furtherSheets.map((name) => `“${name}”`).join('、')
    warnOfLines(
      `只读取了工作表“${sheetName}”，${names}也列有发票。其中还要导入的，请另存为单独的工作簿再放进来。`,
    )
  }
  if (furtherTables.length)
    warnOfLines(
      `工作表“${sheetName}”下方还有表头不同或标明不用再付的表，没有读取。其中还要导入的，请另存为单独的工作簿再放进来。`,
      furtherTables,
    )
  if (result.status === 'excel-skipped')
    return warnOfLines(result.reason || '表格未导入：未找到可导入的发票登记数据', [
      ...incompleteLines,
      ...dateIssues,
    ])

  showToast(
    'success',
    `已从${sheetName ? `“${sheetName}”` : '表格'}导入 ${importedCount} 条发票登记`,
  )
  // The skipped lines include those without a usable date, which get their own notice. Of 5
  // skipped lines with 2 undated, 3 are told of here and 2 below.
  const incompleteCount = skippedCount - missingDateCount
  if (incompleteCount)
    warnOfLines(
      `另有 ${incompleteCount} 行未导入：缺少收款人、记账科目或应付金额，或标明不用再付。`,
      incompleteLines,
    )
  if (missingDateCount)
    warnOfLines(`其中 ${missingDateCount} 行因开票日期为空或写错未导入。`, dateIssues)
}

/**
 * Puts the heading and one line per issue into a single notice; without issues only the heading is
 * shown.
 */
function warnOfLines(heading: string, issues: RegisterLineIssue[] = []) {
  const lines = issues.map(({ rowNumber, message }) => `第 ${rowNumber} 行：${message}`)
  showToast('warning', [heading, ...lines].join('\n'), SKIPPED_LINES_SHOWN_MS)
}
