/*
 * Installs the voucher merge in the portal and starts it, either at once or from one of two
 * buttons. The install call creates or finds the tool, gives it the unit, and then starts a run
 * unless autoStart is off. Buttons and direct calls meet in startBatchProcess, which lets one run
 * through at a time and leaves the merging to mergeVouchers. The unit is shared by all of them, so
 * it must be configured before a run starts.
 */
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { firstFound } from '../common/buttons.ts'
import { selectAll, textOf } from '../common/elements.ts'
import { reachableDocuments } from '../common/frames.ts'
import { injectedFromTop, isRunning, whileRunning } from '../common/running.ts'
import { COLOURS } from '../common/status.ts'
import { globalsOf, INSTALLED, injectButton, installTool } from '../common/tool.ts'
import { joinCodeAndName } from '../common/units.ts'
import { getTrace, trace } from './report.ts'
import { type MergeResult, mergeVouchers } from './run.ts'
import { type MergeMode, RECORD, VERSION } from './settings.ts'

const RUNNING = '__voucherMergeRunning'
/**
 * The order is the order on the page, since each button is placed after the one before. The first
 * id also tells findAnchor that the buttons are already in.
 */
const BUTTONS = [
  { id: 'my-merge-btn', label: '自动合并', mode: 'pending', colour: COLOURS.closing, gap: '50px' },
  {
    id: 'my-merge-registered-btn',
    label: '已登记合并',
    mode: 'registered',
    colour: COLOURS.ok,
    gap: '8px',
  },
] as const

export interface VoucherMergeOptions {
  autoStart?: boolean
  mode?: MergeMode
  unit?: Partial<TargetUnit>
}

export default function installVoucherMerge({ autoStart = true, mode, unit }: VoucherMergeOptions) {
  const installed = globalsOf(window)[RECORD] as { version: string } | undefined
  console.log('[voucher] script reached frame:', location.href, installed?.version)
  const tool = installTool({
    recordGlobal: RECORD,
    timerGlobal: '__salaryVoucherMergeTimer',
    version: VERSION,
    intervalMs: 1000,
    hasTimerInTopFrameOnly: true,
    create: () => createTool(autoStart),
  })
  // Done on each install call and not in create, so a tool that is already there takes over the
  // new unit.
  tool.configure(unit)
  return autoStart ? tool.startBatchProcess(mode) : INSTALLED
}

export type VoucherMergeTool = ReturnType<typeof createTool> & { version: string }

function createTool(autoStart: boolean) {
  let unit: TargetUnit = { unitFullName: '', unitImportCode: '' }

  // Replaces the whole unit. A field left out becomes empty and does not keep its earlier value.
  function configure({ unitFullName = '', unitImportCode = '' }: Partial<TargetUnit> = {}) {
    unit = { unitFullName, unitImportCode }
  }

  async function startBatchProcess(asked?: MergeMode): Promise<MergeResult> {
    // A second start is refused and not queued. The caller gets a result that is not ok, while the
    // current run goes on.
    if (isRunning(RUNNING)) {
      alert('凭证合并任务正在运行，请等待当前任务完成。')
      return { ok: false, message: 'running' }
    }
    // Any value but registered, a missing one included, means pending.
    const mode = asked === 'registered' ? asked : 'pending'
    const target = joinCodeAndName(unit.unitImportCode, unit.unitFullName) || '系统设置单位'
    trace('开始合并', { mode, autoStart, target, frame: location.href })
    return whileRunning(RUNNING, () => mergeVouchers(mode, unit))
  }

  const injectButtons = injectedFromTop(RECORD, VERSION, () => {
    let anchor = firstFound(reachableDocuments(), findAnchor)
    if (!anchor) return
    for (const { mode, gap, ...look } of BUTTONS) {
      // Holds the anchor of this turn for the placing callback, because the outer variable moves
      // on to the button just injected. That is how the second button comes to stand behind the
      // first.
      const before: HTMLElement = anchor
      const onClick = () => startBatchProcess(mode)
      anchor = injectButton(before.ownerDocument, { ...look, onClick }, (button) => {
        button.style.marginLeft = gap
        placeAfter(before, button)
      })
    }
  })

  const startRegisteredMerge = () => startBatchProcess('registered')
  return {
    startBatchProcess,
    startRegisteredMerge,
    injectButtons,
    injectButton: injectButtons,
    configure,
    getTrace,
  }
}

/** Runs every second in every frame, and so reads no text that needs a layout. */
function findAnchor(page: Document): HTMLElement | undefined {
  // Once the first button is in, it is answered as the anchor at once and the page text is not
  // searched again.
  const present = page.getElementById(BUTTONS[0].id)
  if (present || !page.body) return present ?? undefined
  // The tab is looked for only on a page that names the notice, and its text must be exactly 已登记,
  // so a longer text containing the word is not taken.
  const tab = textOf(page.body).includes('直接支付入账通知书')
    ? selectAll(page, 'span, a, li, td').find((element) => textOf(element) === '已登记')
    : undefined
  // Moves out to the enclosing item or cell, so that the button stands beside the tab and not
  // inside it.
  if (tab) return tab.closest<HTMLElement>('li, a, button, td') ?? tab
  return selectAll(page, '#topnav span').find((span) => textOf(span).includes('已登记'))
}

function placeAfter(anchor: HTMLElement, button: HTMLElement) {
  // A table row takes only cells as children, so beside a cell the button gets a cell of its own.
  // Elsewhere it follows the anchor directly.
  if (!anchor.matches('tr > td')) return anchor.after(button)
  const cell = anchor.ownerDocument.createElement('td')
  cell.append(button)
  anchor.after(cell)
}
