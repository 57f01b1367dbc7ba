/*
 * Shows a dialog over the list page with one amount for each expense, filled in from the imported
 * table where a row fits, and hands the typed values to the check. The inputs are the only store:
 * the total and the check read them afresh each time. Amounts travel as a plain list in the order
 * of EXPENSE_ITEMS, which drawing and checking both follow. The batch page is opened only after a
 * check has returned a total.
 */
import { escapeHtml } from '../../../../shared/html.ts'
import type {
  FundingTableUnitRow,
  PersonnelExpensePlanPrefill,
} from '../../../../shared/import-folder/personnel-funding.ts'
import { formatMoneyZh, sumMoney } from '../../../../shared/money.ts'
import { selectAll } from '../common/elements.ts'
import { joinCodeAndName } from '../common/units.ts'
import { checkAndTick, openBatchPage } from './check.ts'
import { PAY_FIELDS } from './draft.ts'
import {
  choosePrefillRow,
  defaultSummary,
  EXPENSE_ITEMS,
  linesOfUnit,
  type PlanUnit,
  typedAmount,
} from './items.ts'
import { LIST_GRID, readLines } from './page.ts'

const ID = 'salary-plan-input-modal'
/**
 * Each & is replaced by the dialog's id before use, so '& form' becomes '#salary-plan-input-modal
 * form' and the rules don't touch the portal's own elements. For that reason no other & may appear
 * in this text.
 */
const STYLE = `
  & { position: fixed; inset: 0; z-index: 2147483646; display: flex; align-items: center; justify-content: center;
    background: #0006; color: #1f2933; font: 13px/1.5 "Microsoft YaHei", sans-serif }
  & form { display: flex; flex-direction: column; gap: 8px; box-sizing: border-box; width: 560px; max-height: 96vh;
    padding: 14px 18px; border-radius: 4px; background: #fff }
  & .line { display: flex; align-items: center; gap: 8px }
  & .wide { flex: 1; min-width: 0 }
  & .rows { overflow: auto }
  & table { width: 100%; border-collapse: collapse }
  & :is(th, td) { padding: 3px 8px; border-bottom: 1px solid #e3e7ec; text-align: left }
  & :is(th, td):last-child, & td input { text-align: right }
  & :is(input, select, button) { padding: 2px 8px; border: 1px solid #c3cad3; border-radius: 4px; background: #fff; font: inherit }
  & button { padding: 4px 12px; cursor: pointer }
  & button[name=enter] { border-color: #2358a3; background: #2358a3; color: #fff }`.replaceAll(
  '&',
  `#${ID}`,
)

export function openDialog(prefill: PersonnelExpensePlanPrefill, unit: PlanUnit) {
  // Opening again replaces an older dialog, and what was typed there goes with it.
  document.getElementById(ID)?.remove()
  const modal = Object.assign(document.createElement('div'), {
    id: ID,
    innerHTML: drawDialog(prefill, unit),
  })
  // The cast also covers the select, the buttons and the output, of which only shared members are
  // used. A name that isn't drawn gives null and fails at its first use.
  const control = (name: string) => modal.querySelector(`[name=${name}]`) as HTMLInputElement
  // The summary field lies outside the table, so the selector picks up the amounts alone.
  const typed = () => selectAll<HTMLInputElement>(modal, 'td input').map(({ value }) => value)

  function showTotal() {
    const amounts = typed().map(typedAmount)
    // Negative amounts count as zero, since the check leaves them out too: 100, -20 and 50 show
    // 150. An unreadable one also counts as zero here, but then the error text is shown instead of
    // the sum.
    const total = sumMoney(amounts.map((amount = 0) => Math.max(amount, 0)))
    control('total').value = amounts.includes(undefined) ? '金额格式有误' : formatMoneyZh(total)
  }

  function check() {
    const summary = control('summary').value.trim() || defaultSummary(new Date())
    return checkAndTick(typed(), { summary, payField: control('payField').value }, unit)
  }

  // Set on the outer element, as input events bubble up from all fields. The same holds for submit
  // below, which is prevented so that Enter doesn't reload the page.
  modal.oninput = showTotal
  modal.onsubmit = (event) => event.preventDefault()
  // Closes only when the press lands on the dark surround; inside the form the target is another
  // element.
  modal.addEventListener('mousedown', ({ target }) => target === modal && modal.remove())
  control('close').onclick = () => modal.remove()
  control('check').onclick = () => {
    // No total means that the check has already told the user why, so nothing more is said and the
    // dialog stays open for corrections.
    const total = check()
    if (total) alert(`校验通过，已勾选对应指标行。\n\n合计：${formatMoneyZh(total)}`)
  }
  control('enter').onclick = () => {
    if (!check()) return
    modal.remove()
    void openBatchPage()
  }
  // Works before the dialog is in the page because control() searches the modal and not the
  // document.
  showTotal()
  document.body.append(modal)
}

function drawDialog(prefill: PersonnelExpensePlanPrefill, unit: PlanUnit): string {
  // The lines now in the list grid tell which unit the page shows, and so which row of the table
  // to take.
  const row = choosePrefillRow(prefill, linesOfUnit(readLines(LIST_GRID), unit))
  const choices = Object.entries(PAY_FIELDS).map(
    ([field, label]) => `<option value="${field}">${label}</option>`,
  )
  // Rows and cells are left unclosed, which the HTML parser allows. An amount missing from the
  // row, or a missing row, becomes 0.00.
  const lines = EXPENSE_ITEMS.map(
    ({ key, label, code }) => `<tr><td>${label}<td>${code || '按名称匹配'}
      <td><input name="${key}" aria-label="${label}" placeholder="0.00" value="${Number(row?.amounts[key] ?? 0).toFixed(2)}">`,
  )
  // The source text holds a file name and a unit name from the imported table, so it is escaped
  // before it goes into innerHTML.
  return `<style id="salary-plan-input-style">${STYLE}</style>
    <form>
      <div class="line"><b class="wide">人员经费用款计划录入</b><button type="button" name="close">关闭</button></div>
      <div>${escapeHtml(describeSource(prefill, row))}</div>
      <div class="line">
        <input class="wide" name="summary" placeholder="摘要" value="${defaultSummary(new Date())}">
        <select name="payField">${choices.join('')}</select>
      </div>
      <div class="rows"><table><tr><th>经费项目<th>匹配科目<th>录入金额${lines.join('')}</table></div>
      <div class="line">
        <b class="wide">录入合计 <output name="total"></output></b>
        <button type="button" name="check">只校验并勾选</button>
        <button type="button" name="enter">校验、勾选并批量录入</button>
      </div>
    </form>`
}

/**
 * Tells three cases apart: a row was found, a file was found without a row for this unit, or there
 * is no file.
 */
function describeSource(
  { fileName }: PersonnelExpensePlanPrefill,
  row?: FundingTableUnitRow,
): string {
  if (row)
    return `已读取：${fileName || '人员经费核对表'} / ${joinCodeAndName(row.budgetCode ?? '', row.unitName)}`
  if (fileName) return `已找到：${fileName}，但未匹配到当前页面单位；金额保持 0。`
  return '监控文件夹未找到可用人员经费核对表；金额保持 0。'
}
