/*
 * Installs the automatic entry in a frame of the portal: a tool object on the window, a button on
 * the pages that are the payment list and, if asked, an immediate start. Settings and error
 * recording come first, because the tool and its waits rely on them. A run started by the button
 * and one started automatically both pass through startBatchProcess, where a shared running mark
 * keeps a second one out. The same mark decides how the button looks.
 */
import { visibleDocuments } from '../common/elements.ts'
import { injectedFromTop, isRunning, whileRunning } from '../common/running.ts'
import { COLOURS } from '../common/status.ts'
import { INSTALLED, injectButton, installTool } from '../common/tool.ts'
import { type EntryResult, runBatch } from './batch.ts'
import { recordFrameErrors, startBatchProcessIfCurrentFrameTarget } from './own-frame.ts'
import { getListPage, getListPageFromDoc } from './pages.ts'
import { configure } from './settings.ts'

const VERSION = '20260706-auto-voucher-entry-menuctx-diag'
const RECORD = '__autoVoucherEntry'
const RUNNING = '__autoVoucherEntryRunning'
const BUTTON_ID = 'auto-voucher-entry-btn'

export interface AutoVoucherEntryOptions {
  autoStart?: boolean
  /** Starts only in the frame that is itself the list. */
  autoStartTargetOnly?: boolean
  /**
   * Shown unless this is false; when it is false, buttons that are already there are removed.
   */
  showPageButton?: boolean
  /** The rows were just imported, so an empty list is a failure. */
  requireRows?: boolean
  /**
   * Milliseconds to wait for the list or the matching page. Anything but a finite number leaves
   * the setting as it was.
   */
  maxWaitTime?: number
}

export default function installAutoVoucherEntry(options: AutoVoucherEntryOptions) {
  recordFrameErrors()
  configure(options.maxWaitTime)
  const tool = installTool({
    recordGlobal: RECORD,
    timerGlobal: '__autoVoucherEntryTimer',
    version: VERSION,
    intervalMs: 1500,
    hasTimerInTopFrameOnly: true,
    reinstalls: options.autoStart,
    create: () => createTool(options),
  })
  // Without autoStart the caller is only told that the tool is in place; with it, the caller gets
  // the result of the run.
  if (!options.autoStart) return INSTALLED
  const start = () => tool.startBatchProcess(0)
  return options.autoStartTargetOnly ? startBatchProcessIfCurrentFrameTarget(start) : start()
}

function createTool({ showPageButton = true, requireRows = false }: AutoVoucherEntryOptions) {
  async function startBatchProcess(startIndex = 0): Promise<EntryResult> {
    // Two runs at once would tick and save on the same pages, so the second is turned away with a
    // result instead of an exception.
    if (isRunning(RUNNING)) {
      alert('自动录入正在运行，请等待当前任务完成。')
      return { ok: false, message: 'running' }
    }
    const batch = whileRunning(RUNNING, () => runBatch(startIndex, requireRows))
    // Drawn once the run has begun, so that the label already says so; the call in finally
    // restores it after success and failure alike.
    injectButtons()
    return batch.finally(injectButtons)
  }

  const injectButtons = injectedFromTop(RECORD, VERSION, () => {
    const label = isRunning(RUNNING) ? '自动录入中...' : '自动录入'
    const onClick = () => startBatchProcess(0)
    for (const page of visibleDocuments()) {
      const list = showPageButton && getListPageFromDoc(page)
      if (!list) {
        // A frame can stop being the list while its document stays, and a button left there would
        // start a run from the wrong page.
        page.getElementById(BUTTON_ID)?.remove()
        continue
      }
      const anchor = page.querySelector('.btn-more-content') ?? list.button
      const look = { id: BUTTON_ID, label, colour: COLOURS.ok, onClick }
      const button = injectButton(page, look, (created) => anchor.after(created))
      // Not disabled: a second click is told why nothing happens.
      if (isRunning(RUNNING)) button.style.opacity = '0.6'
    }
  })

  const canRun = () => getListPage() !== undefined
  return { canRun, startBatchProcess, injectButtons, injectButton: injectButtons }
}
