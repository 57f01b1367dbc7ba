/** Travel forms are printed from the main page itself, one kind after the other. */

import { nextTick, shallowReactive } from 'vue'
import { PX_PER_MM } from '../../../shared/print/layout.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import { buildTravelForms, type TravelForm } from '../../../shared/travel-mobile/forms.ts'
import {
  paperSizeOf,
  TRAVEL_DOCUMENTS,
  type TravelDocumentKind,
  type TravelPrintSetting,
} from '../../../shared/travel-mobile/print-settings.ts'
import type {
  SettingsBySchool,
  TravelRegistration,
} from '../../../shared/travel-mobile/registration.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { succeeds } from '../failures.ts'
import type { TravelPrintSettings } from './settings.ts'

/**
 * Millimetres by which a form may exceed its paper before a warning is written. On paper 140 mm
 * high, 140.5 passes and 141 warns.
 */
const OVERFLOW_TOLERANCE_MM = 0.8

export interface TravelPrintJob {
  kind: TravelDocumentKind
  setting: TravelPrintSetting
  forms: TravelForm[]
}

export type TravelPrintChoice = TravelDocumentKind | 'all'

/**
 * Call it once per panel: it starts loading the settings at once and returns the shared state that
 * the template reads. `running` covers a whole request, `job` just the kind now being printed.
 */
export function useTravelPrinting(
  settings: TravelPrintSettings,
  settingsBySchool: () => SettingsBySchool,
) {
  // Shallow, because a job is replaced as a whole and its forms need no tracking of their own.
  const printing = shallowReactive({
    running: undefined as TravelPrintChoice | undefined,
    /** What the print area shows. */
    job: undefined as TravelPrintJob | undefined,
    printTravelDocuments,
  })
  const firstLoad = settings.load()

  async function printTravelDocuments(choice: TravelPrintChoice, rows: TravelRegistration[]) {
    // One request at a time: there is a single print area and a single page rule, which a second
    // run would overwrite.
    if (printing.running) return
    if (!rows.length) return showToast('warning', '请先勾选需要打印的差旅登记')
    if (rows.some(({ status }) => status === 'voided'))
      return showToast('warning', '所选登记包含已作废记录，不能打印报销单，请取消勾选作废记录')
    printing.running = choice
    // A reload takes them away while the forms are printed.
    const schools = settingsBySchool()
    // succeeds() turns a failure into a toast and does not reject, so `running` is cleared below
    // even when preparing fails.
    await succeeds('准备打印失败', () => printKinds(choice, rows, schools))
    printing.running = undefined
  }

  async function printKinds(
    choice: TravelPrintChoice,
    rows: TravelRegistration[],
    schools: SettingsBySchool,
  ) {
    // A click may come before the first load has ended. If that load left no layout or no printer,
    // it is tried once more before the user is told to choose one.
    await firstLoad
    if (!settings.isLayoutLoaded || !settings.printerName) await settings.load()
    const { printerName, printers, enabledKinds, layout } = settings
    if (!printerName) return showToast('warning', '请先在“打印设置”中选择打印机')

    const kinds = choice === 'all' ? enabledKinds : [choice]
    for (const kind of kinds) {
      // This can throw, for instance when an amount does not fit the form. The kinds before it
      // have been sent to the printer by then.
      const forms = buildTravelForms(kind, rows, schools, enabledKinds)
      // The setting is copied, so a change in the settings panel does not reach a job already
      // under way.
      const job = { kind, forms, setting: { ...layout[kind] } }
      // The first kind that fails ends the run. Its toast has been shown, and the success message
      // below would be untrue.
      if (!(await printTravelDocumentKind(job, printerName))) return
    }
    // The saved printer may be absent from the list; its plain name is shown then.
    const printer = printers.find(({ name }) => name === printerName)?.displayName || printerName
    const labels = kinds.map((kind) => TRAVEL_DOCUMENTS[kind].label)
    showToast('success', `已发送到打印机 ${printer}：${labels.join('、')}`)
  }

  async function printTravelDocumentKind(job: TravelPrintJob, printerName: string) {
    const { kind, setting } = job
    // The page rule must stand before the view is printed, since the paper size is read from it.
    const pageRule = installPageRule(setting)
    printing.job = job
    try {
      // Vue has to render the job and the fonts have to be ready before the form is measured and
      // printed; otherwise the former content or fallback glyphs would be used.
      await nextTick()
      await document.fonts.ready
      checkTravelPrintOverflow(kind)
      // Landscape applies to paper of the kind 'sheet' alone; in other cases the option is left
      // undefined instead of false.
      const landscape = (setting.paper === 'sheet' && setting.landscape) || undefined
      return await succeeds(`${TRAVEL_DOCUMENTS[kind].label}打印失败`, async () => {
        openEnvelope(await api.print.currentView({ printerName, landscape, scaleFactor: 100 }))
      })
    } finally {
      // Cleared on failure too, or this kind's page size would still be in the document for the
      // next one.
      printing.job = undefined
      pageRule.remove()
    }
  }

  return printing
}

/** The core reads the paper's size from this element. */
function installPageRule(setting: TravelPrintSetting): Element {
  const { width, height } = paperSizeOf(setting)
  const textContent = `@page { size: ${width}mm ${height}mm; margin: 0 }`
  const style = document.createElement('style')
  return document.head.appendChild(Object.assign(style, { id: 'travel-print-page', textContent }))
}

/** For whoever changes a form's layout. Measured without the calibration. */
function checkTravelPrintOverflow(kind: TravelDocumentKind) {
  const { label, height } = TRAVEL_DOCUMENTS[kind]
  const form = document.querySelector('.travel-page > *')
  // Without a rendered form the height counts as 0 and no warning appears. An overflow is written
  // to the console and does not stop the printing.
  const bottom = (form?.scrollHeight ?? 0) / PX_PER_MM
  if (bottom - height > OVERFLOW_TOLERANCE_MM)
    console.warn(
      `[套打] ${label}的内容最低点在 ${bottom.toFixed(2)}mm，已超出纸高 ${height}mm ${(bottom - height).toFixed(2)}mm，纸边会切掉这部分。请调行高把它收回纸内，不要用缩放去凑——缩放会让针打掉笔画。`,
    )
}
