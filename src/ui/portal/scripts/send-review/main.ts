/*
 * Puts buttons on the portal's review pages and runs sendSalaryToReview when one is clicked, or at
 * once with autoStart. The local salary summary is left on the window's globals at installation
 * and picked up there when a run starts. One running flag, shared by runs and buttons, turns a
 * second start away and disables the buttons meanwhile. An error while sending does not escape: it
 * becomes a result with ok false, shown in the status box and, unless suppressed, in an alert.
 */
import {
  failedSalarySummary,
  type LocalSalarySummary,
} from '../../../../shared/portal/local-summary.ts'
import { messageOf } from '../../../../shared/text.ts'
import { click, isVisibleDocument, textOf } from '../common/elements.ts'
import { reachableDocuments, topWindow } from '../common/frames.ts'
import { isRunning, whileRunning } from '../common/running.ts'
import { createReporter, type PortalScriptResult } from '../common/status.ts'
import { globalsOf, injectButton } from '../common/tool.ts'
import { sendSalaryToReview } from './review.ts'
import type { ReviewUnit } from './unit-tree.ts'

const REVIEW_PAGE = '/salaryNanJ/html/audit/salary/salSalaryExamineStep1.html'
const RUNNING = '__qingheSalarySendReviewRunning'
const SUMMARY = '__salarySendReviewLocalSummary'
const BUTTON_ID = 'qinghe-auto-send-review'
const FLOATING_BUTTON_ID = 'qinghe-auto-send-review-float'

export interface SendReviewOptions {
  localSummary?: LocalSalarySummary
  unit?: ReviewUnit
  month?: number
  autoStart?: boolean
  /** Runs even when no review page is open. */
  headless?: boolean
  showPageButton?: boolean
  suppressAlert?: boolean
}

interface SendReviewResult extends PortalScriptResult {
  batch001Total?: number
  batch002Total?: number
}

/** Keeps the buttons 自动送审 on the review page; with `autoStart` it runs at once. */
export default function installSalarySendReview(options: SendReviewOptions) {
  const globals = globalsOf(window)
  // Written at each installation, so later runs see the newest figures. Without a summary, a
  // failed one is stored in its place.
  globals[SUMMARY] = options.localSummary ?? failedSalarySummary('未读取到本地工资汇总')
  if (options.showPageButton === false) removeButtons()
  else {
    injectButtons(options)
    // The timer's handle is kept in the globals, so installing again does not start a second
    // interval. Repeating the injection lets review pages that open later get their buttons as
    // well.
    globals.__qingheSalarySendReviewTimer ??= setInterval(() => injectButtons(options), 1500)
  }
  // With no review page open, the current document is passed on; the run then ends with a hint,
  // unless headless lets it continue.
  return options.autoStart ? runAutoSendReview(reviewPages()[0] ?? document, options) : undefined
}

async function runAutoSendReview(
  page: Document,
  options: SendReviewOptions,
): Promise<SendReviewResult> {
  // The defaults mean "ask the page": an empty code makes the agency come from the page's
  // selection or the login, and month 0 is out of range, so the month is read from the page.
  const { unit = { code: '', name: '' }, month = 0 } = options
  const box = {
    id: 'qinghe-salary-send-review-status',
    page: topWindow().document,
    corner: 'bottom',
  } as const
  const reporter = createReporter('[salary-send-review]', box)
  function end(result: SendReviewResult & { message: string }) {
    reporter.status(result.message, result.ok ? 'ok' : 'err')
    if (!options.suppressAlert) alert(result.message)
    return { ...result, ...reporter.traced() }
  }

  if (!options.headless && !isReviewPage(page))
    return end({ ok: false, message: '请先进入“工资发放 → 业务流程 → 送审”页面。' })
  // Returned without going through end, so neither an alert nor a new status text disturbs the run
  // in progress.
  if (isRunning(RUNNING)) return { ok: false, message: '自动送审正在运行', ...reporter.traced() }

  // Called once inside whileRunning and once after it has finished, so the label and the disabled
  // state follow the flag both ways, also after an error.
  const relabel = () => options.showPageButton !== false && injectButtons(options)
  return whileRunning(RUNNING, async () => {
    relabel()
    try {
      // The top window's summary wins over the one in this window, which serves only when the top
      // has none.
      const summary = (globalsOf(topWindow())[SUMMARY] ??
        globalsOf(window)[SUMMARY]) as LocalSalarySummary
      const sent = await sendSalaryToReview(page, { summary, unit, month }, reporter)
      // A salary that was sent before also ends here: it is ok, with skipped set by
      // sendSalaryToReview.
      const result = end({ ok: true, ...sent })
      // Comes after end, so an alert must be closed before the page reloads its rows. A failed run
      // leaves the page as it is.
      refresh(page)
      return result
    } catch (error) {
      return end({ ok: false, message: messageOf(error) })
    }
  }).finally(relabel)
}

function injectButtons(options: SendReviewOptions) {
  for (const page of reviewPages()) {
    const button = {
      label: isRunning(RUNNING) ? '自动送审中…' : '自动送审',
      isDisabled: isRunning(RUNNING),
      onClick: () => runAutoSendReview(page, options),
    }
    // The inline button needs the portal's own send button as its anchor; the floating one is
    // added either way, so a page without that anchor still has a button.
    const anchor = page.getElementById('sendAuditBtn')
    if (anchor) injectButton(page, { ...button, id: BUTTON_ID }, (element) => anchor.after(element))
    injectButton(page, { ...button, id: FLOATING_BUTTON_ID }, (element) => {
      Object.assign(element.style, {
        position: 'fixed',
        right: '18px',
        top: '76px',
        zIndex: '2147483646',
      })
      page.body.append(element)
    })
  }
}

/**
 * Goes through all reachable documents, not just the visible review pages, so buttons on a page
 * that has since been hidden disappear too.
 */
function removeButtons() {
  for (const page of reachableDocuments())
    for (const id of [BUTTON_ID, FLOATING_BUTTON_ID]) page.getElementById(id)?.remove()
}

function reviewPages(): Document[] {
  return reachableDocuments().filter(
    (page) => page.body && isReviewPage(page) && isVisibleDocument(page),
  )
}

/**
 * Either the address or the presence of both elements is enough; one element alone is not.
 */
function isReviewPage(page: Document): boolean {
  return (
    page.URL.includes(REVIEW_PAGE) ||
    ['sendAuditCheck', 'sendAuditBtn'].every((id) => page.getElementById(id))
  )
}

/**
 * Finds the button by its exact text and does nothing if there is none.
 */
function refresh(page: Document) {
  const button = [
    ...page.querySelectorAll<HTMLElement>('a, button, input[type=button], [role=button]'),
  ].find((element) => textOf(element) === '刷新')
  if (button) click(button, { isPressed: true })
}
