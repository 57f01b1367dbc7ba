import { appendFileSync, mkdirSync } from 'node:fs'
import path from 'node:path'
import { formatLocalDate } from '../../../shared/dates.ts'
import { maskSensitiveText } from '../../../shared/masking.ts'
import { now } from '../clock.ts'
import { dataRootPath } from '../instance/index.ts'
import { redactForLog } from './redaction.ts'

export type LogLevel = 'info' | 'warn' | 'error' | 'fatal' | 'audit'

const MAX_MESSAGE_LENGTH = 4000

/** Appends to the file of the day. Never fails: a log must not stop the work it tells of. */
export function writeLog(level: LogLevel, category: string, ...parts: unknown[]) {
  try {
    const time = now()
    const message = parts.map(toLogText).join(' ').slice(0, MAX_MESSAGE_LENGTH)
    const file = dataRootPath('logs', `main-${formatLocalDate(time)}.log`)
    mkdirSync(path.dirname(file), { recursive: true })
    const place = `[${level}] [${maskSensitiveText(category)}]`
    appendFileSync(file, `${time.toISOString()} ${place} ${message}\n`)
  } catch {}
}

interface AuditRecord {
  channel: string
  module: string
  action: string
  /** Absent while the call is only beginning. */
  success?: boolean
  args?: unknown[]
  error?: unknown
}

export function writeAuditRecord({ channel, module, action, success, args, error }: AuditRecord) {
  const reason = error instanceof Error ? error.message : error
  writeLog('audit', `ipc:${channel}`, { module, action, success, args, error: reason })
}

function toLogText(part: unknown): string {
  if (typeof part === 'string') return maskSensitiveText(part)
  if (part instanceof Error) return maskSensitiveText(traceOf(part))
  try {
    return JSON.stringify(redactForLog(part)) ?? maskSensitiveText(String(part))
  } catch {
    return maskSensitiveText(String(part))
  }
}

function traceOf({ stack, message, cause }: Error): string {
  const trace = stack || message
  return cause instanceof Error ? `${trace}\nCaused by ${traceOf(cause)}` : trace
}
