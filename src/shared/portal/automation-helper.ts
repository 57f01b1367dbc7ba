/** The helper is a program of its own, which reads the window that asks for the portal's login key. */

import { isRecord } from '../json.ts'
import { toTrimmedText } from '../text.ts'

export interface AutomationHelperStatus {
  available: boolean
  helperPath?: string
  debugRoot: string
  message: string
}

export interface KeyCandidate {
  text?: string
  index?: number
  controlType?: string
  source?: string
  isSelected?: boolean
  patterns?: unknown
  roleGuess?: string
  score?: number
}

export interface AutomationHelperResult {
  ok: boolean
  scenario?: string
  phase?: string
  reason?: string
  captureDir?: string
  diagnosticZipPath?: string
  matchedWindow?: {
    title?: string
    processName?: string
    className?: string
    hwnd?: unknown
  } | null
  combos?: { name?: string; items?: string[] }[]
  keyCandidates?: KeyCandidate[]
  buttons?: unknown[]
  comboCount?: number
  keyCandidateCount?: number
  buttonCount?: number
  screenshots?: object
  warnings: string[]
  errors: string[]
}

export function normalizeAutomationHelperResult(printed: unknown): AutomationHelperResult {
  const given = isRecord(printed) ? printed : {}
  const kept = (fields: string[], isSound: (value: unknown) => unknown) =>
    Object.fromEntries(
      fields.filter((field) => isSound(given[field])).map((field) => [field, given[field]]),
    )
  const texts = (list: unknown) =>
    Array.isArray(list) ? list.map((each) => String(each ?? '')).filter(Boolean) : []
  return {
    ok: given.ok === true,
    matchedWindow: null,
    combos: [],
    keyCandidates: [],
    buttons: [],
    ...kept(
      ['scenario', 'phase', 'reason', 'captureDir', 'diagnosticZipPath'],
      (value) => typeof value === 'string' && value.trim(),
    ),
    ...kept(['matchedWindow', 'screenshots'], isRecord),
    ...kept(['combos', 'keyCandidates', 'buttons'], Array.isArray),
    ...kept(['comboCount', 'keyCandidateCount', 'buttonCount'], Number.isFinite),
    warnings: texts(given.warnings),
    errors: texts(given.errors),
  }
}

/** The entries of the window's drop-down lists; without any, what looks most like a key. */
export function listKeyCandidates(result: AutomationHelperResult): KeyCandidate[] {
  const combos = (result.combos ?? []).filter(Boolean)
  const texts = new Set(
    combos
      .flatMap(({ items }) => items ?? [])
      .map(toTrimmedText)
      .filter(Boolean),
  )
  if (texts.size)
    return [...texts].map((text, index) => ({
      text,
      index,
      controlType: 'ComboBoxItem',
      source: 'ComboBox',
      isSelected: combos.some(({ name }) => name === text),
      roleGuess: 'unknown',
      score: 90,
    }))
  const all = (result.keyCandidates ?? []).filter(Boolean)
  const likely = all.filter(
    ({ controlType, score = 0 }) => controlType === 'ListItem' || score >= 60,
  )
  return likely.length ? likely : all
}
