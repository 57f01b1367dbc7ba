/** Printer, enabled forms and their calibration. The panel changes a value, then has it saved. */

import { reactive } from 'vue'
import { parseJsonList } from '../../../shared/json.ts'
import type { Printer } from '../../../shared/print/printers.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import {
  DEFAULT_ENABLED_KINDS,
  enabledKindsOf,
  TRAVEL_PRINT_SETTING_KEYS as KEYS,
  parseTravelPrintLayout,
  serializeTravelPrintLayout,
} from '../../../shared/travel-mobile/print-settings.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { succeeds } from '../failures.ts'

export type TravelPrintSettings = ReturnType<typeof useTravelPrintSettings>

/**
 * The functions are put on the same reactive object as the values, so the panel and
 * useTravelPrinting work on one shared state. Each load and save reports its own failure as a
 * toast.
 */
export function useTravelPrintSettings() {
  const settings = reactive({
    printers: [] as Printer[],
    printerName: '',
    enabledKinds: [...DEFAULT_ENABLED_KINDS],
    layout: parseTravelPrintLayout(),
    /** Until then the layout is not saved: the defaults would replace a calibration. */
    isLayoutLoaded: false,
  })

  function loadPrinters() {
    return succeeds('读取差旅打印机设置失败', async () => {
      const [listed, saved] = await Promise.all([api.print.listPrinters(), read(KEYS.printer)])
      settings.printers = listed.success ? listed.data : []
      const usual = settings.printers.find(({ isDefault }) => isDefault)
      // The saved name wins, then a choice already made on screen, then the system's default
      // printer, and last an empty name, which printing refuses.
      settings.printerName = saved || settings.printerName || (usual?.name ?? '')
      // Opened last on purpose: when listing the printers fails, the saved name has already been
      // taken over, and the failure is still reported.
      openEnvelope(listed)
    })
  }

  function loadEnabledKinds() {
    return succeeds('读取启用单据设置失败', async () => {
      settings.enabledKinds = enabledKindsOf(parseJsonList(await read(KEYS.forms)))
    })
  }

  async function loadLayoutOnce() {
    // ||= skips the read once it has succeeded, so a later load() does not overwrite calibration
    // values being edited. After a failure the flag stays false and the next load() tries again.
    settings.isLayoutLoaded ||= await succeeds('读取打印设置失败', async () => {
      settings.layout = parseTravelPrintLayout(await read(KEYS.layout))
    })
  }

  function saveEnabledKinds() {
    if (!settings.enabledKinds.length)
      showToast('warning', '至少要启用一种单据，已恢复为默认的两张')
    // Passed through the same function as on loading, so the screen shows the list that is stored,
    // including the defaults put in for an empty one.
    settings.enabledKinds = enabledKindsOf(settings.enabledKinds)
    return write(KEYS.forms, JSON.stringify(settings.enabledKinds), '保存启用单据失败')
  }

  return Object.assign(settings, {
    // The three parts do not depend on each other, and none rejects: if one fails, the others
    // still take effect.
    load: () => Promise.all([loadPrinters(), loadEnabledKinds(), loadLayoutOnce()]),
    loadPrinters,
    saveEnabledKinds,
    savePrinter: () => write(KEYS.printer, settings.printerName, '保存差旅打印机失败'),
    saveLayout: () =>
      write(KEYS.layout, serializeTravelPrintLayout(settings.layout), '保存打印设置失败'),
  })
}

async function read(key: string): Promise<string> {
  return openEnvelope(await api.settings.get(key)).data
}

/**
 * Resolves to true when stored and to false once the failure has been shown, so callers need no
 * catch.
 */
function write(key: string, value: string, failure: string): Promise<boolean> {
  return succeeds(failure, async () => openEnvelope(await api.settings.set(key, value)))
}
