import { formatMoneyZh as money } from '../../../../shared/money.ts'
import { sleep } from '../common/waiting.ts'
import { amountsAgree, cents, minus } from './amounts.ts'
import { clickSave, enterAmount } from './entry.ts'
import {
  AMOUNT_FIELD,
  describeButtons,
  findItemRow,
  findPaymentPage,
  press,
  selectItemRow,
  selectRow,
  waitForItemRows,
  waitForQuotaRows,
} from './page.ts'
import { type Allocation, findQuotaForAllocation } from './pickers.ts'
import { status } from './report.ts'
import { isAlike, type SalaryItem } from './rules.ts'

export const REREAD_MS = 8000

/** Commits one allocation, and answers what is then left of the item. */
export async function executeAllocation(
  expected: SalaryItem,
  allocation: Allocation,
): Promise<number> {
  const { amount, label } = allocation
  const { page, item, items } = await rereadItem(expected, amount)
  const which = `${item.name} / ${label}`
  status(
    `逐条处理：${item.name}\n当前剩余工资项金额：${money(item.amount)}\n当前指标：${label}\n调整金额：${money(amount)}`,
  )

  await selectItemRow(item)
  const quota = findQuotaForAllocation(await waitForQuotaRows(page, REREAD_MS), allocation)
  if (!quota) throw new Error(`保存后没有重新找到可挂接指标：${which}`)
  if (!selectRow(quota.row, AMOUNT_FIELD)) throw new Error(`无法选中可挂接指标：${which}`)
  await sleep(250)
  if (!press('修改', page))
    throw new Error(`没有找到“修改”按钮：${which}。${describeButtons(page)}`)
  await sleep(450)
  stopOn(await enterAmount(quota.row, amount), `无法填写挂接金额：${which}`)
  await sleep(350)
  stopOn(await clickSave(page), `保存失败：${which}`)

  if (!(await waitUntilLess(item, items)) && item.showsUnmatched) throw notSaved(item)
  // An item is gone when it is matched, but also when the login has ended and taken the page along.
  if (!findPaymentPage()) throw new Error(`保存后没有重新找到工资单数据列表：${item.name}`)
  await sleep(500)
  return minus(item.amount, amount)
}

async function rereadItem(expected: SalaryItem, needed: number) {
  const { name } = expected
  const found = await waitForItemRows(REREAD_MS)
  if (!found) throw new Error(`保存后没有重新找到工资单数据列表：${name}`)
  const item = findItemRow(found.items, expected)
  if (!item) throw new Error(`保存后没有重新找到工资单数据：${name}`)
  if (!amountsAgree(item.amount, expected.amount))
    throw new Error(
      `重新读取工资单数据后金额不一致：${name}，预计剩余 ${money(expected.amount)}，网页显示 ${money(item.amount)}`,
    )
  if (cents(item.amount) + 1 < cents(needed))
    throw new Error(
      `当前工资项剩余金额小于本次挂接金额：${name}，剩余 ${money(item.amount)}，本次需要 ${money(needed)}`,
    )
  return { ...found, item }
}

/** The page tells of a refused commit only in a dialog, which has been confirmed away. */
export function notSaved({ name, amount }: SalaryItem): Error {
  return new Error(`保存失败：${name} 仍有 ${money(amount)} 未匹配，没有生成支付申请`)
}

/** The reason stays in sight: the next status would replace it at once. */
function stopOn(reason: string | undefined, failure: string) {
  if (reason) throw new Error(`${failure}\n${reason}`)
}

/** False when the page shows the item as before, however long one waits. */
async function waitUntilLess(item: SalaryItem, before: readonly SalaryItem[]) {
  const countUnchanged = (items: readonly SalaryItem[] = []) =>
    items.filter((each) => isAlike(each, item) && each.amount === item.amount).length
  const isLess = (items?: readonly SalaryItem[]) => countUnchanged(items) < countUnchanged(before)
  const deadline = Date.now() + 10_000
  while (Date.now() < deadline) {
    if (isLess((await waitForItemRows(2000))?.items)) return true
    await sleep(500)
  }
  return isLess((await waitForItemRows(REREAD_MS))?.items)
}
