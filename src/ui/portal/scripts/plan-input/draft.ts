/** What the list page has checked waits in the tab's session storage for the batch page. */

import { attempt } from '../common/attempts.ts'
import { topWindow } from '../common/frames.ts'
import type { Expense } from './items.ts'

export const VERSION = '0.8'
/**
 * The keys are the grid's column names as well as the option values in the dialog, so they must
 * match the page.
 */
export const PAY_FIELDS = { plan_amt_dir: '直接支付计划金额', plan_amt_auth: '授权支付计划金额' }
const KEY = '__salary_plan_input_draft_v1__'
const LIFE_MS = 30 * 60_000

export interface Booking {
  summary: string
  payField: string
}

export type DraftItem = Expense & Booking & { signature: string }

/**
 * Kept in the top window's storage, so that pages in different frames reach the same draft.
 */
export function storeDraft(booking: Booking, items: DraftItem[]) {
  const draft = { version: VERSION, createdAt: Date.now(), ...booking, items }
  topWindow().sessionStorage.setItem(KEY, JSON.stringify(draft))
}

export function readDraftItems(): DraftItem[] | undefined {
  // A missing entry becomes an empty string, which JSON.parse rejects, so it ends like a damaged
  // one.
  const draft = attempt(() => JSON.parse(topWindow().sessionStorage.getItem(KEY) ?? ''))
  // Exactly thirty minutes still counts; anything older is removed and treated as no draft.
  if (Array.isArray(draft?.items) && Date.now() - draft.createdAt <= LIFE_MS) return draft.items
  removeDraft()
  return undefined
}

export function removeDraft() {
  topWindow().sessionStorage.removeItem(KEY)
}
