/*
 * Turns the typed amounts into ticked lines on the list page and a draft for the batch page, then
 * opens that page. The check is all or nothing: a single bad amount or unplaced expense stops it
 * before anything is ticked or stored. The batch page gets its input from the draft alone, so a
 * successful check has to come before opening it.
 */
import { formatMoneyZh as money, roundMoney, sumMoney } from '../../../../shared/money.ts'
import { sleep } from '../common/waiting.ts'
import { type Booking, removeDraft, storeDraft } from './draft.ts'
import {
  EXPENSE_ITEMS,
  type Expense,
  type PlanUnit,
  placeExpenses,
  signatureOf,
  typedAmount,
} from './items.ts'
import { callPage, clickLink, LIST_GRID, MARKER, readLines, status, tickLines } from './page.ts'

/** Ticks a line for each amount and stores the draft. Answers their total; nothing after a complaint. */
export function checkAndTick(
  typed: readonly string[],
  booking: Booking,
  unit: PlanUnit,
): number | undefined {
  // Or the batch page would send what an earlier check has left.
  removeDraft()
  const expenses = collectExpenses(typed)
  if (!expenses) return undefined
  const lines = readLines(LIST_GRID)
  const { placed, errors } = placeExpenses(expenses, lines, unit)
  if (errors.length) {
    status(`校验未通过：\n${errors.join('\n')}`, 'err')
    return void alert(`校验没有通过：\n\n${errors.join('\n')}`)
  }

  // Finding the index works by identity: the placed lines are the very objects read from the grid
  // above, not copies.
  tickLines(placed.map(({ line }) => lines.indexOf(line)))
  const total = sumMoney(placed.map(({ amount }) => amount))
  const told = placed.map(
    ({ label, amount, balance }) => `${label} ${money(amount)} / 余额 ${money(balance)}`,
  )
  status([`已勾选 ${placed.length} 行，合计 ${money(total)}`, ...told].join('\n'), 'ok')
  // The line and its balance stay behind; the signature is what lets the batch page find the line
  // again.
  storeDraft(
    booking,
    placed.map(({ line, balance, ...expense }) => ({
      ...expense,
      ...booking,
      signature: signatureOf(line),
    })),
  )
  return total
}

export async function openBatchPage() {
  await sleep(300)
  // An error here is only logged and the link is tried next. Unlike sending to review, a second
  // try at opening a page does no harm.
  try {
    if (callPage('inputInfoBatch', 'zfm620102001003')) return
  } catch (error) {
    console.error(MARKER, error)
  }
  if (!clickLink('批量录入'))
    alert('没有找到“批量录入”按钮，请手动点击。脚本会在批量录入页继续自动填金额。')
}

/**
 * Typed amounts and items are paired by position, so both must have the same order. Every
 * malformed amount is told in one alert; amounts of zero or less are left out.
 */
function collectExpenses(typed: readonly string[]): Expense[] | undefined {
  const amounts = typed.map(typedAmount)
  const errors = EXPENSE_ITEMS.flatMap(({ label }, index) =>
    amounts[index] === undefined ? `${label} 金额格式不正确：${typed[index]}` : [],
  )
  if (errors.length) return void alert(errors.join('\n'))
  const expenses = EXPENSE_ITEMS.map((item, index) => ({
    ...item,
    amount: roundMoney(amounts[index] ?? 0),
  }))
  const chosen = expenses.filter(({ amount }) => amount > 0)
  return chosen.length ? chosen : void alert('请至少输入一项金额。')
}
