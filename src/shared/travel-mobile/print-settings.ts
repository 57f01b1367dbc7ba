/** The four travel forms, and how each is fitted to its paper and printer. */

import { isRecord, parseJsonRecord } from '../json.ts'
import { clamp, readNumber } from '../numbers.ts'
import { A4_MM } from '../print/layout.ts'

export const TRAVEL_PRINT_SETTING_KEYS = {
  layout: 'reimbursement.print.travel.layout',
  printer: 'reimbursement.print.travel.printer',
  forms: 'reimbursement.print.travel.forms',
}

/** A form is laid out at its own paper's size, in millimetres. */
export const TRAVEL_DOCUMENTS = {
  approval: { label: '登记单', width: 230, height: 140, offsetX: -5, offsetY: -5 },
  reimbursement: { label: '报销单', width: 230, height: 140, offsetX: 18, offsetY: 18 },
  'school-expense': { label: '学校报销单', width: 225, height: 135, offsetX: 2, offsetY: 15 },
  'school-audit': {
    label: '财务支出审核监督表',
    width: 225,
    height: 135,
    offsetX: 40,
    offsetY: 10,
  },
}
export type TravelDocumentKind = keyof typeof TRAVEL_DOCUMENTS
export const TRAVEL_DOCUMENT_KINDS = Object.keys(TRAVEL_DOCUMENTS) as TravelDocumentKind[]
export const DEFAULT_ENABLED_KINDS: readonly TravelDocumentKind[] = ['approval', 'reimbursement']

export const TRAVEL_PRINT_NUMBERS = {
  width: { label: '纸宽 mm', min: 50, max: 420, step: 1 },
  height: { label: '纸高 mm', min: 50, max: 420, step: 1 },
  offsetX: { label: '左右 mm', min: -50, max: 50, step: 0.5 },
  offsetY: { label: '上下 mm', min: -50, max: 50, step: 0.5 },
  scale: { label: '缩放 %', min: 30, max: 200, step: 1 },
}
type NumberField = keyof typeof TRAVEL_PRINT_NUMBERS

export interface TravelPrintSetting extends Record<NumberField, number> {
  /** Only the values are drawn, into a printed form. */
  overprint: boolean
  landscape: boolean
  paper: 'sheet' | 'a4'
}
export type TravelPrintLayout = Record<TravelDocumentKind, TravelPrintSetting>

/** Offsets stored under another number were measured against other layouts. */
const OFFSET_VERSION = 7

export function parseTravelPrintLayout(text = ''): TravelPrintLayout {
  const stored = parseJsonRecord(text) ?? {}
  const staleOffsets = stored.offsetVersion !== OFFSET_VERSION && { offsetX: null, offsetY: null }
  const settings = TRAVEL_DOCUMENT_KINDS.map((kind) => {
    const own = isRecord(stored[kind]) ? stored[kind] : {}
    return [kind, settingOf(kind, { ...own, ...staleOffsets })]
  })
  return Object.fromEntries(settings)
}

export function serializeTravelPrintLayout(layout: TravelPrintLayout): string {
  return JSON.stringify({ ...layout, offsetVersion: OFFSET_VERSION })
}

/** The known kinds among these, in their fixed order; the usual two when there is none. */
export function enabledKindsOf(kinds: readonly unknown[]): TravelDocumentKind[] {
  const known = TRAVEL_DOCUMENT_KINDS.filter((kind) => kinds.includes(kind))
  return known.length ? known : [...DEFAULT_ENABLED_KINDS]
}

export function paperSizeOf({ paper, width, height }: TravelPrintSetting) {
  return paper === 'a4' ? A4_MM : { width, height }
}

/** Paper of twice the height takes two 登记单. */
export function formsPerPage(kind: TravelDocumentKind, { height }: TravelPrintSetting): number {
  return kind === 'approval' && height >= 2 * TRAVEL_DOCUMENTS.approval.height ? 2 : 1
}

/** Places the laid-out page on the paper, around its top left corner; CSS reads it from the right. */
export function calibrationTransform(
  kind: TravelDocumentKind,
  setting: TravelPrintSetting,
): string {
  const { width, height, offsetX, offsetY, scale, paper } = setting
  const form = TRAVEL_DOCUMENTS[kind]
  const scaleX = ((width / form.width) * scale) / 100
  const scaleY = ((height / (form.height * formsPerPage(kind, setting))) * scale) / 100
  const turn = paper === 'a4' ? `translateX(${height}mm) rotate(90deg)` : ''
  return `translate(${offsetX}mm, ${offsetY}mm) ${turn} scale(${scaleX}, ${scaleY})`
}

function settingOf(kind: TravelDocumentKind, stored: Record<string, unknown>): TravelPrintSetting {
  const defaults = { ...TRAVEL_DOCUMENTS[kind], scale: 100 }
  const numberOf = (field: NumberField) => {
    const { min, max } = TRAVEL_PRINT_NUMBERS[field]
    return clamp(readNumber(stored[field]) ?? defaults[field], min, max)
  }
  return {
    overprint: stored.overprint !== false,
    landscape: stored.landscape === true,
    paper: stored.paper === 'a4' ? 'a4' : 'sheet',
    width: numberOf('width'),
    height: numberOf('height'),
    offsetX: numberOf('offsetX'),
    offsetY: numberOf('offsetY'),
    scale: numberOf('scale'),
  }
}
