/** Preview, files and paper of one saved version. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import type { Paper } from '../../shared/print/kinds.ts'
import type { Printer } from '../../shared/print/printers.ts'
import {
  normalizeReportPrintProfile,
  type ReportPrintProfile,
} from '../../shared/print/profiles.ts'
import {
  type PrintSettings,
  reportProfileKey,
  resolveReportPrintProfile,
} from '../../shared/print/settings.ts'
import type {
  TemporaryDocument,
  TemporaryPayrollOutputRequest,
} from '../../shared/temp-payroll/outputs.ts'
import { salaryApi } from '../bridge.ts'
import {
  callExclusively,
  callInBackground,
  errorMessage,
  latestOnly,
  showError,
  showToast,
} from '../kit/index.ts'
import { savePrintSettingsPatch } from '../print/index.ts'
import type { Editor } from './editor.ts'
import type { Ledger } from './ledger.ts'

export type Output = ReturnType<typeof useOutput>
export type ReportTarget = Pick<
  TemporaryPayrollOutputRequest,
  'period' | 'version' | 'reportPeriod' | 'document'
>

/**
 * Used both to resolve a layout and to key a stored one, so that a saved profile is found again.
 */
const KIND = 'temporary-payroll'

/**
 * Opening reads the printers and stored settings; once `settings` is filled, the watcher below
 * starts a preview, and a later change of choices or layout starts another. Export and print then
 * wait for that preview through `mayOutput` and run under the ledger's `whileBusy`, so that they
 * never overlap a save or a tax check.
 */
export function useOutput(ledger: Ledger, editor: Editor, onOutputCreated: () => void) {
  const isOpen = ref(false)
  const choices = reactive({
    document: 'ledger' as TemporaryDocument,
    reportPeriod: undefined as string | undefined,
    includeEmployer: false,
    printerName: '',
    paper: 'a4' as Paper,
  })
  const printers = shallowRef<Printer[]>([])
  /** Absent while they are read, and when that has failed. */
  const settings = shallowRef<PrintSettings>()
  const isLoadingSettings = ref(false)
  // An empty `html` stands for having no preview, and thereby blocks export and print.
  const preview = reactive({ html: '', warnings: [] as string[], error: '', isLoading: false })
  const exportedPath = ref('')
  const layout = computed(() =>
    resolveReportPrintProfile(settings.value ?? {}, KIND, choices.paper, choices.printerName),
  )
  // Since `loadPreview` empties `html` before it asks, this turns false while a new preview is
  // being read, and stays false if that fails.
  const mayOutput = computed(
    () => ledger.props.canExport && !!preview.html && !ledger.activity.value,
  )
  // Each is separate so that a new preview does not outdate a running opening or settings save.
  // Calling `begin()` outdates the earlier calls of the same one.
  const [openings, previews, saves] = Array.from({ length: 3 }, latestOnly)

  async function openHistoricalReport({
    period,
    version,
    reportPeriod,
    document = 'ledger',
  }: ReportTarget): Promise<void> {
    // Asked before anything is read, because `applyLedgerView` replaces the month that the
    // editor's changes belong to.
    if (!(await editor.confirmLeave('查看历史报表'))) return
    const isLatest = openings.begin()
    try {
      const loaded = await callInBackground(salaryApi.getTemporaryPayrollLedger, {
        period,
        version,
      })
      if (!isLatest()) return
      // One that began earlier would put another version into the open dialog.
      ledger.dropRunningLoads()
      ledger.applyLedgerView(loaded)
    } catch (error) {
      if (isLatest()) showError(error, '读取历史报表失败')
      return
    }
    // A target without `reportPeriod` writes undefined here, which clears the month left from an
    // earlier report.
    Object.assign(choices, { reportPeriod, document })
    await open()
  }

  async function open() {
    const isLatest = openings.begin()
    isOpen.value = true
    isLoadingSettings.value = true
    try {
      // A failed printer list counts as an empty one and the dialog goes on; failed settings
      // reject the whole step, since without them there is no preview.
      const [listed, stored] = await Promise.all([
        callInBackground(salaryApi.listPrinters).catch(() => []),
        callInBackground(salaryApi.getMonthlyPayrollPrintSettings),
      ])
      if (!isLatest()) return
      // From here to the paper there is no await, so the watcher sees the four assignments as one
      // change and starts one preview.
      printers.value = listed
      settings.value = stored
      choices.printerName = stored.temporaryPayrollPrinterName ?? ''
      // Anything stored other than 'small', a missing value included, gives A4.
      choices.paper = stored.temporaryPayrollPaper === 'small' ? 'small' : 'a4'
    } catch (error) {
      if (isLatest()) preview.error = errorMessage(error, '读取本机打印设置失败，请关闭后重试')
    } finally {
      if (isLatest()) isLoadingSettings.value = false
    }
  }

  function close() {
    // Answers still under way are outdated here; otherwise a late one would fill the closed dialog
    // again.
    for (const reads of [openings, previews, saves]) reads.begin()
    isOpen.value = false
    isLoadingSettings.value = false
    // Makes the watcher's source undefined. No preview starts while the dialog is closed, and
    // reopening with the same choices still counts as a change and starts one.
    settings.value = undefined
    exportedPath.value = ''
    Object.assign(preview, { html: '', warnings: [], error: '', isLoading: false })
  }

  // Preview, export and print all take their request from here, so they share the same choices and
  // layout. Undefined means that the user has already been told to save first.
  function currentRequest() {
    return buildOutputRequest(ledger, editor, {
      ...choices,
      printerName: choices.printerName || undefined,
      layout: layout.value,
    })
  }

  async function loadPreview() {
    const request = currentRequest()
    if (!request) return
    const isLatest = previews.begin()
    Object.assign(preview, { html: '', error: '', isLoading: true })
    // A failure becomes an outcome like a success, so the one check below drops either when a
    // newer preview has begun.
    const outcome = await readPreview(request).catch((error) => ({
      error: errorMessage(error, '生成打印预览失败'),
    }))
    if (isLatest()) Object.assign(preview, outcome, { isLoading: false })
  }

  // As text, so that settings which come back unchanged start no preview.
  watch(
    () => settings.value && JSON.stringify([choices, layout.value]),
    (shown) => shown && loadPreview(),
  )

  // Sends printer and paper with every save, along with the patch if there is one. A failure is
  // told but not thrown, and leaves the settings in memory as they are.
  async function save(failure: string, patch?: Partial<PrintSettings>) {
    const isLatest = saves.begin()
    const chosen = {
      temporaryPayrollPrinterName: choices.printerName,
      temporaryPayrollPaper: choices.paper,
    }
    try {
      const stored = await callInBackground(savePrintSettingsPatch, { ...chosen, ...patch })
      // The answer to an earlier save lacks later layout changes and would take them back on
      // screen.
      if (isLatest()) settings.value = stored
    } catch (error) {
      console.warn(failure, error)
      showToast('error', failure)
    }
  }

  async function changeLayout(change: Partial<ReportPrintProfile>) {
    // A value that is neither a string nor a finite number, such as the NaN of an emptied number
    // box, makes the whole change be ignored.
    const isNoNumber = (value: unknown) => typeof value !== 'string' && !Number.isFinite(value)
    if (!settings.value || Object.values(change).some(isNoNumber)) return
    const key = reportProfileKey(choices.printerName, KIND, choices.paper)
    const reportProfiles = { [key]: normalizeReportPrintProfile({ ...layout.value, ...change }) }
    // Set before storing, so that the preview follows without waiting for the save. It has to be a
    // new object, because a `shallowRef` does not notice changes inside the old one.
    settings.value = {
      ...settings.value,
      reportProfiles: { ...settings.value.reportProfiles, ...reportProfiles },
    }
    await save('本次排版已预览，但设置未保存，请重试', { reportProfiles })
  }

  async function exportFile(format: 'excel' | 'pdf') {
    // Returns silently while output is not allowed; unsaved edits get their warning from
    // `currentRequest`.
    const request = mayOutput.value && currentRequest()
    if (!request) return
    const method =
      format === 'pdf'
        ? salaryApi.exportTemporaryPayrollReportPdf
        : salaryApi.exportTemporaryPayrollReportExcel
    await ledger.whileBusy('exporting', '导出校聘工资失败', async () => {
      exportedPath.value = (await callExclusively(method, request)).filePath
      onOutputCreated()
      showToast('success', '已导出到数据输出文件夹。')
    })
  }

  async function print() {
    const request = mayOutput.value && currentRequest()
    if (!request) return
    await ledger.whileBusy('printing', '打印校聘工资失败', async () => {
      // A cancelled print is no failure: it ends quietly, and no output is announced.
      if ((await callExclusively(salaryApi.printTemporaryPayrollReport, request)).cancelled) return
      showToast('success', '校聘工资已发送打印。')
      onOutputCreated()
    })
  }

  return reactive({
    isOpen,
    choices,
    printers,
    isLoadingSettings,
    layout,
    preview,
    exportedPath,
    mayOutput,
    openHistoricalReport,
    close,
    // Of the choices, printer and paper are stored; document, report month and employer part are
    // not.
    saveChoices: () => save('校聘工资打印设置未保存，请重试'),
    changeLayout,
    exportFile,
    print,
  })
}

/** For the loaded version; nothing, with a warning, while there is something to save first. */
export function buildOutputRequest(
  ledger: Ledger,
  editor: Editor,
  options: Partial<TemporaryPayrollOutputRequest>,
): TemporaryPayrollOutputRequest | undefined {
  const view = ledger.view.value
  // A version of 0 or none means that nothing is saved yet, and is refused like unsaved edits.
  if (view?.importVersion && !editor.hasUnsavedChanges.value)
    return {
      ...options,
      period: view.period,
      version: view.importVersion,
      requireCurrent: view.isCurrent,
    }
  showToast('warning', '请先保存本月工资，再预览或输出。')
  return undefined
}

async function readPreview(request: TemporaryPayrollOutputRequest) {
  const answer = await callInBackground(salaryApi.getTemporaryPayrollReportHtml, request)
  // Compared strictly, so a request must state `includeEmployer` as a boolean if the answer does.
  // A mismatch is thrown and reaches the user as the preview's error.
  if (
    (['period', 'version', 'includeEmployer'] as const).some((key) => answer[key] !== request[key])
  )
    throw new Error('预览的月份或显示范围不一致，请重新预览。')
  return { html: answer.html, warnings: answer.warnings }
}
