/** Types an amount into a quota row and commits it. Each step answers why it failed, or nothing. */

import { formatMoneyZh as money } from '../../../../shared/money.ts'
import { attempt } from '../common/attempts.ts'
import { cellOf, readAmount, rowIndexOf } from '../common/drawn-rows.ts'
import { editorOf, readEditor, writeEditor } from '../common/editors.ts'
import { click, fire, isVisible, selectAll } from '../common/elements.ts'
import { type Grid, listGrids } from '../common/grids.ts'
import { sleep, waitFor } from '../common/waiting.ts'
import { amountsAgree } from './amounts.ts'
import { AMOUNT_FIELD, clickWindowConfirm, describeButtons, holdsRow, press } from './page.ts'
import { status } from './report.ts'

export async function enterAmount(row: HTMLElement, amount: number): Promise<string | undefined> {
  const index = rowIndexOf(row)
  const grids = listGrids(row.ownerDocument).filter(editsAmounts)
  const grid = grids.find((each) => holdsRow(each, row)) ?? grids.at(0)
  if (!grid || index === undefined) return '未能定位“可挂接指标”网格或行号，已停止。'
  const editor = await openEditor(grid, row, index)
  if (!editor) return '点击“挂接金额”后页面未进入编辑（未取到金额编辑器），已停止。'
  if (!writeEditor(editor, String(amount))) return '写入“挂接金额”字段编辑器失败，已停止保存。'
  Object.assign(grid.rows()[index] ?? {}, { [AMOUNT_FIELD]: amount })

  await sleep(150)
  const read = [readEditor(editor), readCell(row)].flatMap((text) => readAmount(text) ?? [])
  if (!read.some((value) => amountsAgree(value, amount)))
    return `已写入“挂接金额”，但读回金额不一致，已停止保存。目标：${money(amount)}，读回：${read.length ? money(read[read.length - 1]) : '空'}`
  const subject = readSubject(row)
  if (!/^\d{1,4}$/.test(subject)) return undefined
  return `编辑态异常：当前指标行“部门经济分类”显示为数字 id（${subject}）而不是名称，判定行编辑器未被页面正常初始化，已停止保存。请手动完成本笔并保留页面现场。`
}

export async function clickSave(page: Document): Promise<string | undefined> {
  const label = ['保存', '确定'].find((each) => press(each, page))
  if (!label) return `提交前没有找到“确定/保存”按钮。${describeButtons(page)}`
  status(`已找到“${label}”按钮，正在提交...`)
  await sleep(900)
  const deadline = Date.now() + 8000
  let isConfirmed = false
  while (Date.now() < deadline && clickWindowConfirm()) {
    isConfirmed = true
    await sleep(900)
  }
  status(`${isConfirmed ? '已确认提交' : `已点击“${label}”`}，等待一体化页面写入...`)
  await sleep(1000)
  return undefined
}

function editsAmounts(grid: Grid): boolean {
  return Boolean(
    attempt(() => (grid.call('getColumnOption', AMOUNT_FIELD) as { editor?: unknown }).editor),
  )
}

/** Never by the grid's `beginEdit`: only the page's own way sets up the row so that it can be saved. */
async function openEditor(grid: Grid, row: HTMLElement, index: number) {
  for (let tries = 0; tries < 3; tries++) {
    const cell = cellOf(row, AMOUNT_FIELD)
    if (!cell) break
    click(cell)
    fire(cell, 'dblclick')
    const editor = await waitFor(() => editorOf(grid, index, AMOUNT_FIELD), {
      timeoutMs: 1600,
      everyMs: 200,
    })
    if (editor) return editor
  }
  return undefined
}

function readCell(row: HTMLElement): string {
  const cell = cellOf(row, AMOUNT_FIELD) ?? row
  const inputs = selectAll<HTMLInputElement>(cell, 'input, textarea')
  const input = inputs.find(({ type }) => type === 'hidden') ?? inputs.find(isVisible)
  return input?.value ?? cell.textContent
}

function readSubject(row: HTMLElement): string {
  const cell = cellOf(row, 'dep_bgt_eco_id')
  if (!cell) return ''
  const input = selectAll<HTMLInputElement>(cell, 'input:not(.datagrid-editable-input)').find(
    isVisible,
  )
  return (input?.value ?? cell.textContent).trim()
}
