/*
 * Shows the run's progress in one status box and keeps a timed log beside it. The newest 300 lines
 * stay here, and the last 160 are also laid on the top window and replaced with each new line.
 */
import { topWindow } from '../common/frames.ts'
import { hideStatusLater, type StatusKind, showStatus, traceLine } from '../common/status.ts'
import { globalsOf } from '../common/tool.ts'

const BOX = { id: 'salary-voucher-merge-status' }
const KEPT_LINES = 300
const SHARED_LINES = 160

const installedAt = Date.now()
let lines: string[] = []

export function status(text: string, kind: StatusKind = 'info', shownMs?: number) {
  showStatus(BOX, text, kind)
  if (shownMs) hideStatusLater(BOX, shownMs)
}

export function trace(event: string, details?: unknown) {
  // Details are cut after 1000 characters, so one large object cannot swamp the log.
  const told = details === undefined ? event : `${event} ${JSON.stringify(details).slice(0, 1000)}`
  const line = traceLine(Date.now() - installedAt, told)
  lines = [...lines, line].slice(-KEPT_LINES)
  globalsOf(topWindow()).__voucherMergeTrace = lines.slice(-SHARED_LINES)
  console.debug(`[voucher-merge] ${line}`)
}

export function getTrace(): string[] {
  return [...lines]
}
