import type { PrintViewOptions } from '../../shared/print/printers.ts'
import { requests } from '../../shared/requests/index.ts'
import { getDatabase } from '../app/database/index.ts'
import { shell } from '../app/environment.ts'
import { handle } from '../app/requests/index.ts'
import { listSystemChineseFontsCached } from './fonts.ts'
import { readPrintSettings, saveMonthlyPayrollPrintSettings } from './settings.ts'

export function registerPrintIpc() {
  handle(requests.getMonthlyPayrollPrintSettings, async () =>
    readPrintSettings(await getDatabase()),
  )
  handle(requests.setMonthlyPayrollPrintSettings, saveMonthlyPayrollPrintSettings)
  handle(requests.listPrinters, () => shell().printing.listPrinters())
  handle(requests.listSystemPrintFonts, (refresh) => listSystemChineseFontsCached(refresh === true))
  handle(requests.printCurrentView, printCurrentView)
}

/** A cancelled dialog fails too: the page must not go on as if its view had been printed. */
async function printCurrentView(options?: PrintViewOptions) {
  const { printerName, landscape, scaleFactor, pageSize } = options ?? {}
  const { mainPage } = shell().printing
  const outcome = await mainPage.print({ printerName, landscape, scaleFactor, pageSize })
  if (outcome.status === 'cancelled') throw new Error('已取消打印')
  if (outcome.status === 'failed') throw new Error(outcome.reason || '打印失败')
}
