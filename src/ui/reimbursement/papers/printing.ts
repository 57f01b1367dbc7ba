/** A paper is printed from the main page itself, with everything around it hidden. */

import { nextTick } from 'vue'
import { A4_PAGE_SIZE } from '../../../shared/print/printers.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import type { PaperTab } from '../../../shared/reimbursement/print-settings.ts'
import { VOUCHER_PAPER_MM } from '../../../shared/reimbursement/voucher.ts'
import { api } from '../../bridge.ts'
import { showError, showToast } from '../../kit/index.ts'
import { ensurePrintFontReady } from '../../print/index.ts'
import {
  printerRoleLabel,
  settlePrintSettings,
  reimbursementPrintStore as store,
} from './print-store.ts'
import { assertReportHasPages } from './report-preview.ts'
import { assertVoucherFieldsFit } from './voucher-fit.ts'

const ACTIVE_MARK = 'data-active-print-root'
const { width: VOUCHER_WIDTH_MM, height: VOUCHER_HEIGHT_MM } = VOUCHER_PAPER_MM

/** `root` is the element of a `ReportPaper` or `VoucherPaper`. Tells by toasts how it went. */
export async function printReimbursementTab(tab: PaperTab, root?: Element | null): Promise<void> {
  // The flag lives in the shared store, so a second call during a print ends silently instead of
  // marking another root and adding a second page style.
  if (store.printing) return
  store.printing = true
  try {
    await settlePrintSettings()
    // The request is a snapshot of the store, taken once the settings have settled; a printer
    // chosen during the later waits does not reach this job.
    const request = buildPrintRequest(tab)
    if (!request.printerName) throw new Error(`请先选择${printerRoleLabel(tab)}`)
    if (!root?.isConnected) throw new Error('请先打开需要打印的报表')
    await assertReadyToPrint(tab, root)
    await printAlone(tab, root, request)
    showToast('success', '已发送到打印机')
  } catch (error) {
    showError(error, '打印失败')
  } finally {
    store.printing = false
  }
}

function buildPrintRequest(tab: PaperTab) {
  const isVoucher = tab === 'voucher'
  // A voucher's size is passed in micrometres, hence millimetres times 1000: a side of 120 mm
  // becomes 120000.
  return {
    printerName: isVoucher ? store.voucherPrinterName : store.reportPrinterName,
    scaleFactor: 100,
    pageSize: isVoucher
      ? { width: VOUCHER_WIDTH_MM * 1000, height: VOUCHER_HEIGHT_MM * 1000 }
      : A4_PAGE_SIZE,
  }
}

async function assertReadyToPrint(tab: PaperTab, root: Element) {
  const { fontFamily } = tab === 'voucher' ? store.voucherProfile : store.reportProfiles[tab]
  await ensurePrintFontReady(fontFamily)
  // Vue must have flushed pending changes to the DOM before anything is measured.
  await nextTick()
  // The dialog may have been closed during the waits above, so visibility is tested here, right
  // before the measuring that depends on it.
  if (!root.checkVisibility()) throw new Error('打印窗口已关闭或当前报表不可见，请重新打开后打印')
  if (tab === 'voucher') assertVoucherFieldsFit(root)
  else await assertReportHasPages(root)
}

async function printAlone(
  tab: PaperTab,
  root: Element,
  request: ReturnType<typeof buildPrintRequest>,
) {
  // The mark comes before the style, whose selectors find the paper by it; both stay until the
  // print call has settled and are taken away even when it fails.
  root.setAttribute(ACTIVE_MARK, '')
  const removeStyle = installPrintPageStyle(tab)
  try {
    await nextTick()
    openEnvelope(await api.print.currentView(request))
  } finally {
    removeStyle()
    root.removeAttribute(ACTIVE_MARK)
  }
}

/** What holds the paper (frame, dialog, tab) becomes a plain block; all else is not printed. */
function installPrintPageStyle(tab: PaperTab): () => void {
  const size = tab === 'voucher' ? `${VOUCHER_WIDTH_MM}mm ${VOUCHER_HEIGHT_MM}mm` : 'A4 portrait'
  const paper = `[${ACTIVE_MARK}]`
  // Matches each ancestor of the marked paper, up to the html element, so the hiding rule below
  // spares the path to the paper and drops the siblings along it.
  const holder = `:has(${paper})`
  const style = document.createElement('style')
  style.id = 'reimbursement-print-page'
  // Limited to print media, so the screen does not change while the job runs.
  style.media = 'print'
  style.textContent = `
    @page { size: ${size}; margin: 0 }
    ${holder} { all: unset !important; display: block !important; -webkit-locale: 'zh-CN' !important }
    ${holder} > :not(${holder}, ${paper}), ${holder}::before, ${holder}::after,
    .reimburse-no-print { display: none !important }`
  document.head.append(style)
  return () => style.remove()
}
