/** What the cells of an assessment file say. Whatever is doubtful is an error, never a guess. */

import { roundCentsHalfAway } from '../../money.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import type { InsuranceKind, MedicalInclusionMode } from './types.ts'

/**
 * Each pattern is tried on its own, so one text can name several kinds. The lookahead keeps
 * 基本医疗（含大病） from also counting as major-medical.
 */
const KIND_PATTERNS: [InsuranceKind, RegExp][] = [
  ['pension-established', /机关事业.*养老|养老.*机关事业/],
  ['pension-employee', /(企业|职工).*养老|养老.*(企业|职工)/],
  ['annuity', /职业年金/],
  ['medical', /基本医疗/],
  ['major-medical', /^(?!.*基本医疗).*(大额医疗|大病)/],
  ['unemployment', /失业/],
]

/**
 * Compared with the whole cell, so 不包含 is not mistaken for 包含.
 */
const MODE_WORDS: [MedicalInclusionMode, string[]][] = [
  ['included', ['已包含', '包含', 'included']],
  ['excluded', ['未包含', '不包含', 'excluded']],
  ['separate', ['单列', 'separate']],
]

/**
 * Checks length and signs only, not the check digit.
 */
export function isAssessmentIdCard(text: string): boolean {
  return /^(\d{15}|\d{17}[\dX])$/.test(text)
}

/** An empty amount is not 0. */
export function parsePersonalAmountText(value: unknown): number {
  const amount = readPersonalAmount(value)
  if (amount === undefined) throw new Error('个人金额缺失、负数或格式不明确')
  return amount
}

export function readPersonalAmount(value: unknown): number | undefined {
  const text = toTrimmedText(value).replaceAll(',', '')
  // Signs, exponents and units are refused. The upper bound keeps the amount in cents within the
  // integers a number holds exactly. For example, 1,234.50 becomes 1234.5.
  const isAmount = /^\d+(\.\d+)?$/.test(text) && Number(text) * 100 <= Number.MAX_SAFE_INTEGER
  return isAmount ? roundCentsHalfAway(Number(text)) : undefined
}

export function parseBelongingMonth(value: unknown): string {
  // The month needs two digits: 202503 and 2025-03-31 both give 2025-03, but 2025-3 throws. The
  // day is dropped without being checked.
  const match = /^(\d{4})[-/年]?(0[1-9]|1[0-2])(?:[-/月]\d{1,2}日?)?$/.exec(toTrimmedText(value))
  if (!match) throw new Error('所属月份必须明确为YYYY-MM或YYYYMM')
  return `${match[1]}-${match[2]}`
}

export function detectInsuranceKindsFromText(text: string): InsuranceKind[] {
  const words = withoutBlanks(text)
  return KIND_PATTERNS.filter(([, pattern]) => pattern.test(words)).map(([kind]) => kind)
}

export function detectMedicalInclusionMode(
  columnText: string,
  itemText: string,
): MedicalInclusionMode | undefined {
  const item = withoutBlanks(itemText)
  if (/是否|待确认|待核查|不明|未知/.test(item)) throw new Error('医疗包含方式待核查')

  const modes = new Set<MedicalInclusionMode>()
  if (columnText) {
    const [mode] = MODE_WORDS.find(([, words]) => words.includes(columnText)) ?? []
    if (!mode) throw new Error('医疗包含方式不明确')
    modes.add(mode)
  }
  // Denials are cut out first, because 不含大病 itself contains 含大病 and would otherwise count as both
  // excluded and included.
  const withoutDenials = item.replace(/[不未]包?含(大额医疗|大病)/g, '')
  if (withoutDenials !== item) modes.add('excluded')
  if (/含(大额医疗|大病)/.test(withoutDenials)) modes.add('included')
  if (/(大额医疗|大病)单列/.test(item)) modes.add('separate')
  // Column and item text may both name a mode. Equal ones merge in the set, different ones throw,
  // and none at all gives undefined.
  if (modes.size > 1) throw new Error('医疗包含方式冲突')
  return [...modes][0]
}
