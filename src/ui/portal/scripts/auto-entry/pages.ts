/** The list of imported direct payments, and the matching page that its 生成 opens. */

import { firstFound } from '../common/buttons.ts'
import { cellOf, cellText, readAmount, rowIndexOf, tickBoxOf } from '../common/drawn-rows.ts'
import {
  click,
  findButton,
  fire,
  isDrawn,
  selectAll,
  textOf,
  visibleDocuments,
} from '../common/elements.ts'
import { sleep } from '../common/waiting.ts'
import { config } from './settings.ts'

const isSeen = (element: Element) =>
  isDrawn(element, '.l-btn, .window, .panel, .datagrid, .combo-panel')
/**
 * Both sets of options demand that a button can be seen; EXACTLY is used for 生成, 查询 and 刷新,
 * ROUGHLY for the others.
 */
export const EXACTLY = { isSeen }
export const ROUGHLY = { isSeen, furtherSigns: 20 }

/**
 * Quota and import rows have ids of the same form, so they have to be excluded by name.
 */
const LIST_ROW = 'tr[id*=grid_datagrid-row]:not([id*=quota-grid], [id*=import-grid])'
/**
 * The grid draws each row twice, as half 1 with the tick box and half 2 with the data.
 */
const quotaRows = (half: 1 | 2) =>
  `tr[id*=quota-grid][id*=-r2-${half}], .datagrid-view${half} .datagrid-btable tr[id*=quota-grid]`
const PAYMENT_ROWS =
  'tr[id*=import-grid_datagrid-row], .datagrid-view2 .datagrid-btable tr[id*=import-grid]'
const HEADER_LABELS = {
  subject: ['部门支出经济分类', '支出经济分类', '部门经济分类'],
  listAmount: ['金额', '支付金额', '申请金额'],
  availableAmount: ['可用金额', '可用额度', '可用余额', '余额'],
}

/** The two halves of a row. A payment's amount is what is to be paid, a quota's what is left. */
export interface RowPair {
  subject: string
  amountText: string
  /**
   * 0 when the text cannot be read as an amount.
   */
  amount: number
  /**
   * Missing when the row's left half or its box was not found; ticking such a row does nothing.
   */
  box?: HTMLInputElement
}

export interface GridPage {
  page: Document
  pairs: RowPair[]
  /** 生成 on the list, 返回 on the matching page. */
  button: HTMLElement
}

/** An empty list is a list too. */
export function getListPage(): GridPage | undefined {
  // Several frames may hold a list. One with rows is preferred, so that an empty one does not hide
  // it; without any list the result is undefined.
  const lists = visibleDocuments().flatMap((page) => getListPageFromDoc(page) ?? [])
  return lists.find(({ pairs }) => pairs.length) ?? lists[0]
}

/** Asked of every frame again and again: the cheap tests come first. */
export function getListPageFromDoc(page: Document): GridPage | undefined {
  if (!page.querySelector('.datagrid-view1') || !isPaymentList(page) || isSalaryPayment(page))
    return undefined
  const button = findButton('生成', page, EXACTLY)
  // 返回 or quota rows mark the matching page, which must not be taken for the list even if it shows
  // 生成 too.
  if (!button || findButton('返回', page, ROUGHLY) || readQuotas(page).length) return undefined
  const subject = findFieldByHeader(page, 'subject')
  if (!cellOf(page, subject)) return undefined

  const amount = findFieldByHeader(page, 'listAmount')
  // Left halves need a tick box and right halves a subject cell, so either side may have fewer
  // rows than the other. otherHalf therefore matches them by row index, and a left half without a
  // partner is dropped.
  const rights = rowsWith(page, `.datagrid-view2 ${LIST_ROW}`, (row) => cellOf(row, subject))
  const pairs = rowsWith(page, `.datagrid-view1 ${LIST_ROW}`, tickBoxOf).flatMap(
    (left, position) => {
      const right = otherHalf(left, position, rights)
      return right ? readPair(left, right, subject, amount) : []
    },
  )
  return { page, pairs, button }
}

export function getMatchPage(): GridPage | undefined {
  return firstFound(visibleDocuments(), (page) => {
    // A page without quota rows does not count as the matching page, so the wait goes on while
    // they load.
    const pairs = readQuotas(page)
    const button = pairs.length ? findButton('返回', page, ROUGHLY) : undefined
    return button && { page, pairs, button }
  })
}

/** Differs once rows have left the list. */
export function getListSignature({ pairs }: GridPage): string {
  // The number of rows and the first six of them: two rows give 2||A|10||B|20. Saving one of eight
  // rows changes the number to 7 even if the first six stay the same.
  const first = pairs.slice(0, 6).map(({ subject, amountText }) => `${subject}|${amountText}`)
  return [pairs.length, ...first].join('||')
}

/**
 * Tells whether there was a button to press, not whether the list has loaded.
 */
export function triggerListQuery(page: Document): boolean {
  const button = findButton('查询', page, EXACTLY) ?? findButton('刷新', page, EXACTLY)
  if (button) click(button)
  return button !== undefined
}

export async function setGovPurchaseNo(page: Document) {
  // The frozen half comes first, and the choice may lie in either.
  const rows = selectAll(page, PAYMENT_ROWS).filter(isSeen)
  // Just the first payment row is edited, through whichever of its halves holds the cell.
  const halves = rows.filter((row) => rowIndexOf(row) === rowIndexOf(rows[0]))
  // Ordered from the surest to the vaguest: a known field name, a name containing gov, then any
  // cell at all. Both halves are tried with one selector before the next is used.
  const selectors = [
    ...config.govPurchaseFields.map((field) => `[field="${field}"]`),
    '[field*=gov]',
    '[field]',
  ]
  const cell = firstFound(selectors, (each) => firstFound(halves, (row) => row.querySelector(each)))
  if (!cell) return
  // A double click opens the cell's editor, and its choices need a moment to be drawn before they
  // can be searched.
  fire(cell, 'dblclick')
  await sleep(350)
  // The choices may hang outside the row, so every visible document is searched. If none fits,
  // nothing is chosen and the save goes on.
  const choice = visibleDocuments()
    .flatMap((each) => selectAll(each, '.combobox-item, div[role=option], li'))
    .find((entry) => textOf(entry).includes(config.govPurchaseText) && isSeen(entry))
  if (choice) click(choice)
}

function isPaymentList(page: Document): boolean {
  // The address is enough. A list under another address is known by three words that must all be
  // in its text.
  if (page.URL.includes('/pay-voucher-web/record/templateslist.html')) return true
  const text = textOf(page.body)
  return ['导入批次号', '预算单位', '预算项目'].every((word) => text.includes(word))
}

/**
 * The salary page resembles the list but must not be worked on. Away from its known addresses it
 * takes both a salary field and one of its buttons, because either alone would be weak evidence.
 */
function isSalaryPayment(page: Document): boolean {
  const fields = ['item_name', 'saltype_name', 'item_rule_type_name', 'unalready_matc_amonty']
  return (
    /\/salary-pro-web\/|salSalaryAuditSCZF/.test(page.URL) ||
    (fields.some((field) => cellOf(page, field)) &&
      ['额度匹配', '生成支付'].some((label) => findButton(label, page, ROUGHLY)))
  )
}

function readQuotas(page: Document): RowPair[] {
  const subject = findFieldByHeader(page, 'subject')
  const available = findFieldByHeader(page, 'availableAmount')
  // The right half decides here, unlike on the list: a quota whose left half is missing is kept,
  // only without a box.
  const lefts = rowsWith(page, quotaRows(1), tickBoxOf)
  return rowsWith(page, quotaRows(2), (row) => cellOf(row, subject)).map((right, position) =>
    readPair(otherHalf(right, position, lefts), right, subject, available),
  )
}

function findFieldByHeader(page: Document, column: keyof typeof HEADER_LABELS): string {
  // Known field names win over headings, and a field counts only if the page really has a cell for
  // it. The configured default is the last resort and may not be on the page.
  const known = config[`${column}Fields`].find((field) => cellOf(page, field))
  if (known) return known
  const heads = selectAll(
    page,
    ':is(.datagrid-header, .datagrid-htable, .datagrid-view) [field]:not([field=ck])',
  )
  // Heading and label may each contain the other: 支付金额（元） fits 支付金额, and 经济分类 fits 支出经济分类. Blank
  // headings are ruled out first, since every label contains the empty string.
  const head = heads.find((cell) => {
    const text = textOf(cell)
    return (
      text && HEADER_LABELS[column].some((label) => text.includes(label) || label.includes(text))
    )
  })
  return head?.getAttribute('field') ?? config[`${column}Field`]
}

function rowsWith(page: Document, selector: string, holds: (row: HTMLElement) => unknown) {
  return selectAll(page, selector).filter((row) => holds(row) && isSeen(row))
}

/**
 * Position alone misleads once one side has been filtered. If the left half has rows 0, 1, 2 and
 * the right only 1 and 2, left row 1 meets right row 2 at position 1, and the search by index then
 * finds the proper one.
 */
function otherHalf(row: HTMLElement, position: number, others: HTMLElement[]) {
  const index = rowIndexOf(row)
  const opposite = others.at(position)
  if (index === undefined || (opposite && rowIndexOf(opposite) === index)) return opposite
  return others.find((other) => rowIndexOf(other) === index) ?? opposite
}

function readPair(
  left: HTMLElement | undefined,
  right: HTMLElement,
  subject: string,
  amount: string,
): RowPair {
  // The text is kept beside the number because the list's signature compares what the page shows.
  const amountText = cellText(right, amount)
  return {
    subject: cellText(right, subject),
    amountText,
    amount: readAmount(amountText) ?? 0,
    box: tickBoxOf(left),
  }
}
