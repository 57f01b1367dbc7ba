/** The salary payment page (工资发放): its batch, its salary items and the quotas of the chosen one. */

import { distinct } from '../../../../shared/lists.ts'
import { withoutBlanks, withSingleBlanks } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import {
  CONFIRM_LABELS,
  confirmDialog,
  DIALOGS,
  findButtonAcross,
  firstFound,
} from '../common/buttons.ts'
import { cellOf, cellText, readAmount, rowIndexOf } from '../common/drawn-rows.ts'
import {
  click,
  findButton,
  isDrawn,
  listButtons,
  selectAll,
  shownTextOf,
  visibleDocuments,
} from '../common/elements.ts'
import { type Grid, listGrids } from '../common/grids.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { amountsAgree } from './amounts.ts'
import { type Quota, UNREADABLE } from './pickers.ts'
import type { SalaryItem } from './rules.ts'

/**
 * A grid row with this column but without the item name column can count as a quota row in
 * readQuotas.
 */
export const AMOUNT_FIELD = 'pay_money'
const NAME_FIELD = 'item_name'
const TYPE_FIELDS = ['saltype_name', 'saltype_code', 'item_rule_type_name']
/**
 * The first of these that can be read decides, even when it says 0.
 */
const UNMATCHED_FIELDS = ['unalready_matc_amonty', 'unmatch_amount']
const WHOLE_AMOUNT_FIELDS = ['item_money', 'salary_money']
const AVAILABLE_FIELDS = [
  'real_canuse_amount',
  'balance_canuse_amount',
  'pay_available_amt',
  'balance_sum_amount',
]
const QUOTA_TEXT_FIELDS = [
  'dep_bgt_eco_codename',
  'dep_bgt_eco_id',
  'dep_bgt_eco_code',
  'dep_bgt_eco_name',
  'gov_bgt_eco_codename',
  'gov_bgt_eco_code',
  'gov_bgt_eco_name',
  'pro_name',
  'doc_no_name',
  'doc_no_codename',
  'exp_func_codename',
]
/**
 * One of these columns is enough for isSalaryPaymentPage, whatever the address or the buttons say.
 */
const PAGE_FIELDS = [
  NAME_FIELD,
  'saltype_name',
  'item_rule_type_name',
  ...UNMATCHED_FIELDS,
  AMOUNT_FIELD,
  'real_canuse_amount',
  'balance_canuse_amount',
]
const EXACTLY = { isSeen: isDrawn }
export const ROUGHLY = { isSeen: isDrawn, furtherSigns: 20 }

export type ItemRow = SalaryItem & { row: HTMLElement; showsUnmatched: boolean }
export type QuotaRow = Quota & { row: HTMLElement }

function isSalaryPaymentPage(page: Document): boolean {
  return (
    /salSalaryAuditSCZF|\/salaryGiveOut\//.test(page.URL) ||
    PAGE_FIELDS.some((field) => cellOf(page, field)) ||
    findButton('额度匹配', page, EXACTLY) !== undefined
  )
}

/**
 * The button for matching comes first; the one for the payment is used only on a page that lacks
 * it.
 */
export function findAnchor(page: Document): HTMLElement | undefined {
  if (!isSalaryPaymentPage(page)) return undefined
  return findButton('额度匹配', page, EXACTLY) ?? findButton('生成支付', page, EXACTLY)
}

/**
 * Item rows that are already drawn qualify a page as well, so one without either button can still
 * be worked on.
 */
export function findPaymentPage(): Document | undefined {
  return visibleDocuments().find((page) => findAnchor(page) || readItems(page).length)
}

/**
 * Throws unless the page shows batch 001, so it has to run before anything is clicked. The shown
 * text is judged first: "[001] 工资" loses its blanks and passes, "[002]工资" stops the run. Only when
 * no text is found does the bare field value count, and then it must be exactly "1".
 */
export function ensureSalaryBatch001(page: Document) {
  const input =
    page.querySelector<HTMLInputElement>('input.textbox-value[name=salbatch_id]') ??
    page.querySelector<HTMLInputElement>('input#salbatch_id')
  // Inputs of the class textbox-value hold the submitted value rather than the label, so they are
  // left out here.
  const textsIn = (within?: ParentNode | null) =>
    (within ? selectAll<HTMLInputElement>(within, 'input:not(.textbox-value)') : [])
      .filter(({ type }) => type === 'text')
      .map(({ value }) => withoutBlanks(value))
  // The box around the batch field is asked first. Failing that, a text input anywhere on the page
  // will do if it reads like a batch, such as "[002]工资".
  const text =
    textsIn(input?.closest('.combo, .textbox')).find(Boolean) ??
    textsIn(page).find((each) => /\[\d{3}\].*工资/.test(each))
  const batch = text ?? input?.value.trim()
  if (!batch)
    throw new Error('无法读取工资批次。请先手动选择 [001]工资 并点击查询后，再执行自动额度匹配。')
  if (text ? !/\[001\]工资|001工资/.test(text) : batch !== '1')
    throw new Error(
      `当前工资批次不是 [001]工资，已停止自动匹配。当前批次：${batch}。请先手动选择 [001]工资 并点击查询。`,
    )
}

/** Those that have something left to match. */
export function waitForItemRows(timeoutMs: number) {
  function look() {
    // Every look first confirms a dialog that is in the way, so a prompt that opens during the
    // wait does not hold it up.
    clickWindowConfirm()
    return firstFound(visibleDocuments(), (page) => {
      const items = readItems(page)
      return items.length ? { page, items } : undefined
    })
  }
  return waitFor(look, { timeoutMs, everyMs: 450 })
}

/**
 * Running out of time is no error here: the list is then empty, and the planning finds no quota
 * for the item.
 */
export async function waitForQuotaRows(page: Document, timeoutMs: number): Promise<QuotaRow[]> {
  await waitFor(() => readQuotas(page).length, { timeoutMs, everyMs: 350 })
  return readQuotas(page)
}

/**
 * Narrows step by step: same name, then a related type if there is one, then the same amount. The
 * amount is a preference and no condition, because it shrinks while the shares of an item are
 * saved. A name that merely contains the other is the last resort.
 */
export function findItemRow(items: readonly ItemRow[], wanted: SalaryItem): ItemRow | undefined {
  // True when either text contains the other, so 事业 overlaps 事业退休. An empty text overlaps
  // everything, which keeps rows whose type could not be read.
  const overlaps = (a: string, b: string) =>
    [a, b].map(withoutBlanks).some((text, at, both) => text.includes(both[1 - at]))
  const named = items.filter(({ name }) => withoutBlanks(name) === withoutBlanks(wanted.name))
  const typed = named.filter(({ typeText }) => overlaps(typeText, wanted.typeText))
  const candidates = typed.length ? typed : named
  return (
    candidates.find(({ amount }) => amountsAgree(amount, wanted.amount)) ??
    candidates.at(0) ??
    items.find(({ name }) => overlaps(name, wanted.name))
  )
}

/**
 * The pause gives the page time to react to the selection before the quotas are read.
 */
export async function selectItemRow({ row, name }: ItemRow) {
  if (!selectRow(row, NAME_FIELD)) throw new Error(`无法选中工资单数据：${name}`)
  await sleep(900)
}

/** False for a row that the page has replaced meanwhile. */
export function selectRow(row: HTMLElement, field: string): boolean {
  if (!row.isConnected) return false
  // Without an index no grid is found, since rows()[-1] is undefined; the click below is then all
  // that happens.
  const index = rowIndexOf(row) ?? -1
  // A page can have several grids, so the right one must contain this very row, have the column
  // and hold data at the index.
  const grid = listGrids(row.ownerDocument).find(
    (each) => holdsRow(each, row) && hasField(each, field) && each.rows()[index],
  )
  click(row)
  attempt(() => grid?.call('scrollTo', index))
  attempt(() => grid?.call('selectRow', index))
  // True means that the row was still in the page and was clicked, not that the grid confirmed the
  // selection.
  return true
}

/**
 * The panel comes as a list whose first entry is the element around the grid.
 */
export function holdsRow(grid: Grid, row: HTMLElement): boolean {
  return Boolean(attempt(() => (grid.call('getPanel') as HTMLElement[])[0].contains(row)))
}

export function clickWindowConfirm(): boolean {
  return confirmDialog({ labels: [...CONFIRM_LABELS, 'ok'], boxes: DIALOGS, ...EXACTLY })
}

/** False when there is no such button. */
export function press(label: string, page: Document): boolean {
  const button = findButtonAcross(label, page, ROUGHLY)
  if (button) click(button)
  return button !== undefined
}

export function describeButtons(page: Document): string {
  const texts = listButtons(page)
    .filter((button) => isDrawn(button))
    .map((button) => withSingleBlanks((button as HTMLInputElement).value || shownTextOf(button)))
  return `当前可见按钮：${distinct(texts.filter(Boolean)).slice(0, 12).join('、') || '未读取到'}`
}

function hasField(grid: Grid, field: string): boolean {
  // Frozen columns are listed apart from the others, so both lists are needed. If neither can be
  // read, the grid is given the benefit of the doubt.
  const fields = [false, true].flatMap(
    (isFrozen) => attempt(() => grid.call('getColumnFields', isFrozen)) ?? [],
  )
  return !fields.length || fields.includes(field)
}

/**
 * Returns only rows with a name and a positive amount. A fully matched item shows 0 as unmatched
 * and so disappears from the list, which is how the run notices that nothing is left.
 */
export function readItems(page: Document): ItemRow[] {
  return drawnRows(page, NAME_FIELD).flatMap((row) => {
    const [unmatched] = amountsIn(row, UNMATCHED_FIELDS)
    // The whole amount steps in only when no unmatched amount can be read. An unmatched 0 stays 0,
    // or finished items would come back with their full amount.
    const amount = unmatched ?? amountsIn(row, WHOLE_AMOUNT_FIELDS).find((each) => each > 0) ?? 0
    const name = cellText(row, NAME_FIELD)
    const typeText = textsOf(row, TYPE_FIELDS).join(' ')
    // showsUnmatched tells where the amount came from: only an unmatched amount proves that
    // something is still open, as the check before the payment needs.
    return name && amount > 0
      ? { row, name, typeText, amount, showsUnmatched: unmatched !== undefined }
      : []
  })
}

function readQuotas(page: Document): QuotaRow[] {
  return drawnRows(page, AMOUNT_FIELD)
    .filter(
      (row) => !cellOf(row, NAME_FIELD) && QUOTA_TEXT_FIELDS.some((field) => cellOf(row, field)),
    )
    .map((row) => {
      const amounts = amountsIn(row, AVAILABLE_FIELDS)
      // The first positive balance counts: 0 and 500 give 500, and 0 and 0 give 0. With no
      // readable balance at all the row is UNREADABLE, which is not the same as empty.
      const available = amounts.find((each) => each > 0) ?? (amounts.length ? 0 : UNREADABLE)
      return { row, available, text: withoutBlanks(textsOf(row, QUOTA_TEXT_FIELDS).join('')) }
    })
}

function drawnRows(page: Document, field: string): HTMLElement[] {
  return selectAll(page, 'tr.datagrid-row, tr[id*=datagrid-row]').filter(
    (row) => cellOf(row, field) && isDrawn(row),
  )
}

function textsOf(row: HTMLElement, fields: string[]): string[] {
  // Blank cells drop out, so positions in the result do not correspond to those in `fields`; only
  // the order is kept.
  return fields.map((field) => cellText(row, field)).filter(Boolean)
}

function amountsIn(row: HTMLElement, fields: string[]): number[] {
  return textsOf(row, fields).flatMap((text) => readAmount(text) ?? [])
}
