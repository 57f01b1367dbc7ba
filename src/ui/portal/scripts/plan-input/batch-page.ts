/*
 * Takes the draft that the list page stored, matches its items to the lines of the batch grid,
 * writes amounts and summary, and sends the plan to review. It may be called over and over: a flag
 * on the window lets only one call fill the page. The draft is removed before sending, and nothing
 * is sent when an item found no line. Sending runs on by itself and watches for complaints from
 * the page.
 */
import { formatMoneyZh, sumMoney } from '../../../../shared/money.ts'
import { messageOf } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import { watchComplaints } from '../common/complaints.ts'
import { cellOf, rowIndexOf } from '../common/drawn-rows.ts'
import { editorOf, writeEditor } from '../common/editors.ts'
import { gridOf } from '../common/grids.ts'
import { globalsOf } from '../common/tool.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { type DraftItem, PAY_FIELDS, readDraftItems, removeDraft } from './draft.ts'
import { fitsLine, signatureOf } from './items.ts'
import { BATCH_GRID, callPage, clickLink, drawnRows, readLines, status } from './page.ts'

const APPLIED = '__salaryPlanBatchApplied'
const LONGEST_ANSWER_MS = 30_000

/** Fills a batch page once, and sends it to review without asking. */
export async function applyDraftToBatch() {
  if (!document.getElementById(BATCH_GRID) || globalsOf(window)[APPLIED]) return
  const items = readDraftItems()
  if (!items) return
  // Set only once a draft is found, so a page without one can still be filled later. It must come
  // before the first await, or a call during the pause would fill and send the plan again.
  globalsOf(window)[APPLIED] = true
  await sleep(600)
  const lines = readLines(BATCH_GRID)
  if (!lines.length) return status('批量录入页没有读到指标行，请稍后刷新或手动录入。', 'err')

  const signatures = lines.map(signatureOf)
  // Holds the items still without a line. Each line takes one at most, so two lines with equal
  // signatures share out two such items in order instead of both getting the first.
  let left = items
  for (const [index, line] of lines.entries()) {
    // A like line, such as the unit's next door, serves only an item whose own line is not here.
    const item =
      left.find(({ signature }) => signature === signatures[index]) ??
      left.find((each) => !signatures.includes(each.signature) && fitsLine(each, line))
    if (item) fillRow(index, item)
    left = left.filter((each) => each !== item)
  }
  // Also removed when items are missing, so that reloading the page can't fill and send the same
  // draft twice.
  removeDraft()
  if (left.length)
    return tellMissing(
      items.length - left.length,
      left.map(({ label }) => label),
    )
  const total = formatMoneyZh(sumMoney(items.map(({ amount }) => amount)))
  status(`批量录入页已填写 ${items.length} 项，合计 ${total}。\n请核对页面金额和摘要。`, 'ok')
  void submit()
}

/**
 * Writes both amount columns, the unused one as empty: 1234.5 for plan_amt_dir gives '1234.50'
 * there and '' in plan_amt_auth. The values go to the editors, to the grid's row data and to the
 * drawn cells.
 */
function fillRow(index: number, { payField, amount, summary }: DraftItem) {
  const amounts = Object.keys(PAY_FIELDS).map((field) => [
    field,
    field === payField ? amount.toFixed(2) : '',
  ])
  const values: Record<string, string> = { ...Object.fromEntries(amounts), use_des: summary }
  const grid = gridOf(document.getElementById(BATCH_GRID))
  if (grid) {
    attempt(() => grid.call('beginEdit', index))
    for (const [field, text] of Object.entries(values)) {
      const editor = editorOf(grid, index, field)
      if (editor) writeEditor(editor, text)
    }
    attempt(() => grid.call('endEdit', index))
    attempt(() => grid.call('updateRow', { index, row: values }))
  }
  for (const row of drawnRows(BATCH_GRID).filter((each) => rowIndexOf(each) === index))
    for (const [field, text] of Object.entries(values)) {
      // The text goes into the element that has a title, else the first child, else the cell
      // itself, which keeps the cell's inner markup.
      const cell = cellOf(row, field)
      if (cell)
        Object.assign(cell.querySelector('[title]') ?? cell.firstElementChild ?? cell, {
          textContent: text,
          title: text,
        })
    }
}

function tellMissing(filledCount: number, labels: string[]) {
  status(`已填写 ${filledCount} 项，但这些项目没有匹配到批量录入行：\n${labels.join('、')}`, 'warn')
  alert(`有项目没有匹配到批量录入行，请检查后手动补录：\n\n${labels.join('\n')}`)
}

async function submit() {
  // Watching starts before the sending, so that a complaint raised during the call itself is
  // caught as well.
  const findComplaint = watchComplaints()
  try {
    if (!callPage('inputInfoBatchSave', 'send') && !clickLink('保存并送审')) {
      status('没有找到“保存并送审”入口，请手动送审。', 'err')
      return alert('没有找到“保存并送审”按钮，请手动点击送审。')
    }
  } catch (error) {
    // The link is not tried now: the plan may have gone out before the page failed.
    return tellDoubt(`一体化页面出错：${messageOf(error)}`)
  }
  // Said before the answer is in: on success the portal may close this page, and the tool with it.
  if (!findComplaint()) {
    status('已送审，请到“已送审”里核对本次人员经费录入。', 'ok')
    alert('已自动送审。\n\n请到“已送审”列表里核对本次人员经费录入。')
  }
  // A complaint may still come after the success message; it then replaces that status. Silence
  // for thirty seconds leaves the message standing.
  const complaint = await waitFor(findComplaint, { timeoutMs: LONGEST_ANSWER_MS })
  if (complaint) tellDoubt(complaint)
}

/**
 * Asks the user to look at the sent list first, because sending again by hand could send the plan
 * twice.
 */
function tellDoubt(reason: string) {
  const text = `本次人员经费可能没有送审成功。\n${reason}\n请先到“已送审”列表里核对，确实没有再手动送审。`
  status(text, 'err')
  alert(text)
}
