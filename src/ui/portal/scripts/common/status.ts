import type { PortalPushOutcome } from '../../../../shared/portal/push-items.ts'

const MOST_LISTED = 6

export type StatusKind = 'info' | 'ok' | 'warn' | 'err' | 'closing'

/** Begins each console line of a script; the portal page decides by it what goes into the logs. */
export type PortalConsoleMarker = `[${string}]`

/** What an action script, or a tool that was started at once, answers. It never throws. */
export interface PortalScriptResult {
  ok: boolean
  message?: string
  reason?: string
  /** Only from scripts whose failure may leave data in the portal. */
  outcome?: PortalPushOutcome
  /** The script has found nothing to do, in this frame or at all. */
  skipped?: boolean
  trace?: string[]
  traceText?: string
}

export interface StatusBox {
  id: string
  /** The script's own, unless given. */
  page?: Document
  corner?: 'top' | 'bottom'
}

export const COLOURS: Record<StatusKind, string> = {
  info: '#364250',
  ok: '#247346',
  warn: '#985707',
  err: '#c0362c',
  closing: '#2358a3',
}

/** Tells of a script's progress in three places at once: its box, the console and its trace. */
export function createReporter(marker: PortalConsoleMarker, box: StatusBox) {
  const startedAt = Date.now()
  const trace: string[] = []
  return {
    status(text: string, kind: StatusKind = 'info') {
      trace.push(traceLine(Date.now() - startedAt, text))
      console.log(`${marker} ${text}`)
      showStatus(box, text, kind)
    },
    /** For the trace alone. */
    note: (text: string) => void trace.push(traceLine(Date.now() - startedAt, text)),
    hideLater: (ms?: number) => hideStatusLater(box, ms),
    /** To be spread into the script's result. */
    traced: () => ({ trace, traceText: trace.join('\n') }),
  }
}

export type Reporter = ReturnType<typeof createReporter>

export function traceLine(elapsedMs: number, text: string): string {
  return `+${(elapsedMs / 1000).toFixed(1)}s ${text}`
}

/** As many lines as a box has room for. */
export function listFirst(lines: readonly string[]): string {
  const further = lines.length - MOST_LISTED
  const rest = further > 0 ? [`... 其余 ${further} 条`] : []
  return [...lines.slice(0, MOST_LISTED), ...rest].join('\n')
}

export function showStatus(box: StatusBox, text: string, kind: StatusKind) {
  const element = findStatusBox(box) ?? createStatusBox(box)
  // An earlier run's removal must not take this run's box away.
  delete element.dataset.removal
  element.textContent = text
  element.style.background = COLOURS[kind]
}

export function hideStatusLater(box: StatusBox, ms = 10_000) {
  const element = findStatusBox(box)
  if (!element) return
  const removal = String(Math.random())
  element.dataset.removal = removal
  setTimeout(() => element.dataset.removal === removal && element.remove(), ms)
}

export function findStatusBox({ id, page = document }: StatusBox) {
  return page.getElementById(id)
}

function createStatusBox({ id, page = document, corner = 'top' }: StatusBox) {
  // An earlier step's box that only waits for its removal would show from under this one.
  for (const done of page.querySelectorAll(`[data-corner="${corner}"][data-removal]`)) done.remove()
  const element = Object.assign(page.createElement('div'), { id })
  element.dataset.corner = corner
  Object.assign(element.style, {
    position: 'fixed',
    [corner]: '64px',
    right: '24px',
    zIndex: '2147483647',
    maxWidth: '460px',
    padding: '10px 14px',
    borderRadius: '4px',
    color: '#fff',
    font: '13px/1.6 "Microsoft YaHei", sans-serif',
    whiteSpace: 'pre-wrap',
    overflowWrap: 'anywhere',
  })
  // Not into the body, which may be a frameset.
  page.documentElement.append(element)
  return element
}
