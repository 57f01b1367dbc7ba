/** This PC's printers and layouts. A change shows at once, and stays when it cannot be stored. */

import { computed, onMounted, reactive, ref, shallowRef } from 'vue'
import { normalizeSalaryPaper, type ReportPrintKind } from '../../../../shared/print/kinds.ts'
import type { Printer } from '../../../../shared/print/printers.ts'
import {
  defaultReportPrintProfile,
  type ReportPrintProfile,
  type ReportPrintProfiles,
  type VoucherPrintProfile,
} from '../../../../shared/print/profiles.ts'
import {
  DEFAULT_PRINT_SETTINGS,
  type PrintSettings,
  resolveReportPrintProfile,
  resolveVoucherPrintProfile,
  withReportPrintProfile,
  withVoucherPrintProfile,
} from '../../../../shared/print/settings.ts'
import { salaryApi } from '../../../bridge.ts'
import { callInBackground, latestOnly, showError } from '../../../kit/index.ts'
import {
  savePrintSettingsPatch,
  saveReportPrintProfile,
  saveVoucherPrintProfile,
} from '../../../print/index.ts'
import { hasPermission } from '../../../state/index.ts'

export type PrintSettingsState = ReturnType<typeof usePrintSettings>

/**
 * These three are saved together in one patch, while layouts go through calls of their own.
 */
type PrinterChoice = Pick<PrintSettings, 'reportPrinterName' | 'voucherPrinterName' | 'salaryPaper'>

const PAYROLL_PRINT_KINDS = [
  'automatic',
  'insurance',
  'summary',
  'retired-housing',
  'salary',
  'survivor',
] as const

/** Read once while the program runs: listing the printers can take seconds. */
let cache: { printers: Printer[]; settings: PrintSettings } | undefined

/**
 * `settings` holds what is shown, which may run ahead of what is stored; `cache` outlives the
 * component and holds the last settings that were read or stored. A component mounted later starts
 * from the cache, so it does not show a change whose saving failed.
 */
export function usePrintSettings() {
  const printers = shallowRef<Printer[]>([])
  const settings = shallowRef<PrintSettings>(DEFAULT_PRINT_SETTINGS)
  /** Nothing can be changed before `loaded`: the defaults would be saved over the real settings. */
  const status = ref<'loading' | 'loaded' | 'failed'>('loading')
  // Two separate counters, so that a save does not make a running load look outdated, nor the
  // other way round.
  const [loads, saves] = [latestOnly(), latestOnly()]

  const paper = computed(() => normalizeSalaryPaper(settings.value.salaryPaper))
  // Depends on the paper too, so choosing another paper brings up the layouts that belong to it.
  const layoutOf = (kind: ReportPrintKind) =>
    resolveReportPrintProfile(settings.value, kind, paper.value)
  const printProfiles = computed<ReportPrintProfiles>(() =>
    Object.fromEntries(PAYROLL_PRINT_KINDS.map((kind) => [kind, layoutOf(kind)])),
  )
  const voucherLayout = computed(() => resolveVoucherPrintProfile(settings.value, 'salary'))

  async function loadPrintSettingsOnce(): Promise<void> {
    const isLatest = loads.begin()
    status.value = 'loading'
    try {
      // Assigned only after a successful read. After a failure the cache is still empty, and
      // calling this again really reads again.
      cache ??= await readPrintersAndSettings()
      // Has to come before applyPrintSettings, which looks for the default printer in this list
      // and writes the list back to the cache.
      printers.value = cache.printers
      applyPrintSettings(cache.settings)
      status.value = 'loaded'
    } catch (error) {
      if (!isLatest()) return
      status.value = 'failed'
      showError(error, '读取本机打印设置失败，请重试')
    }
  }

  function applyPrintSettings(stored: PrintSettings) {
    cache = { printers: printers.value, settings: stored }
    const defaultPrinter = printers.value.find(({ isDefault }) => isDefault)?.name ?? ''
    // The default printer is filled in for show only; the cache keeps the name as stored. With no
    // stored name and a default printer A, the view has A and the cache still has none.
    settings.value = { ...stored, reportPrinterName: stored.reportPrinterName || defaultPrinter }
  }

  // The caller has already started `saving`; here the change is shown without waiting for it. When
  // two saves overlap, the answer to the older one is ignored, or it would undo the newer change
  // on screen. A failure is reported in either case, and the shown value stays.
  async function save(shown: PrintSettings, saving: Promise<PrintSettings>, fallback: string) {
    const isLatest = saves.begin()
    settings.value = shown
    try {
      const stored = await saving
      if (isLatest()) applyPrintSettings(stored)
    } catch (error) {
      showError(error, fallback)
    }
  }

  function savePrinterChoice(change: Partial<PrinterChoice>): Promise<void> {
    // Built from what is shown, so a default printer that was filled in gets stored along with a
    // change of paper.
    const shown = { ...settings.value, ...change }
    const { reportPrinterName, voucherPrinterName, salaryPaper } = shown
    const saving = savePrintSettingsPatch({ reportPrinterName, voucherPrinterName, salaryPaper })
    return save(shown, saving, '打印设置未保存，请重试')
  }

  // Both arguments are worked out before `save` replaces the shown settings, so the preview and
  // the stored profile start from the same state.
  function saveReportProfile(kind: ReportPrintKind, profile: ReportPrintProfile) {
    return save(
      withReportPrintProfile(settings.value, kind, paper.value, profile),
      saveReportPrintProfile(settings.value, kind, paper.value, profile),
      '本次排版已预览，但设置未保存，请重试',
    )
  }

  async function saveReportLayout(
    kind: ReportPrintKind,
    change: Partial<ReportPrintProfile>,
  ): Promise<void> {
    // A change with NaN or an infinite number is dropped whole, neither shown nor saved.
    if (hasOnlyFiniteNumbers(change))
      await saveReportProfile(kind, { ...layoutOf(kind), ...change })
  }

  function restoreRecommendedLayout(kind: ReportPrintKind): Promise<void> {
    return saveReportProfile(kind, defaultReportPrintProfile(kind))
  }

  async function saveVoucherLayout(change: Partial<VoucherPrintProfile>): Promise<void> {
    if (!hasOnlyFiniteNumbers(change)) return
    const profile = { ...voucherLayout.value, ...change }
    await save(
      withVoucherPrintProfile(settings.value, 'salary', profile),
      saveVoucherPrintProfile(settings.value, 'salary', profile),
      '凭证设置未保存，请重试',
    )
  }

  onMounted(loadPrintSettingsOnce)

  // `reactive` unwraps the refs, so users read settings.paper without `.value` and still follow
  // changes.
  return reactive({
    status,
    printers,
    reportPrinter: computed(() => settings.value.reportPrinterName),
    voucherPrinter: computed(() => settings.value.voucherPrinterName),
    paper,
    printProfiles,
    voucherLayout,
    layoutOf,
    loadPrintSettingsOnce,
    savePrinterChoice,
    saveReportLayout,
    restoreRecommendedLayout,
    saveVoucherLayout,
  })
}

async function readPrintersAndSettings() {
  // Without the export permission no printers are asked for. A failed listing gives an empty list
  // too, so the layouts still load; only a failure to read the settings rejects the whole.
  const [printers, settings] = await Promise.all([
    hasPermission('payroll.export') ? callInBackground(salaryApi.listPrinters).catch(() => []) : [],
    callInBackground(salaryApi.getMonthlyPayrollPrintSettings),
  ])
  return { printers, settings }
}

function hasOnlyFiniteNumbers(change: object) {
  // Values of other types, such as a font name, pass unchecked.
  return Object.values(change).every((value) => typeof value !== 'number' || Number.isFinite(value))
}
