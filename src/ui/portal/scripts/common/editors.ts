/** The editor that a data grid opens in a cell. */

import { attempt, succeeds } from './attempts.ts'
import { fire, selectAll } from './elements.ts'
import type { Grid } from './grids.ts'

const BOX_KINDS = ['numberbox', 'textbox'] as const

/** The page's own wrapper around the editor's input. A box of another kind throws. */
export type CellEditor = { 0?: HTMLInputElement } & Record<
  (typeof BOX_KINDS)[number],
  (method: string, value?: string) => unknown
>

export function editorOf(grid: Grid, index: number, field: string): CellEditor | undefined {
  const editor = attempt(() => grid.call('getEditor', { index, field }))
  return (editor as { target?: CellEditor } | null | undefined)?.target
}

/** Nothing tells which kind of box it is, so every way is tried. False when none worked. */
export function writeEditor(editor: CellEditor, text: string): boolean {
  const own = editor[0]
  const wrapper = own?.closest('.textbox') ?? own?.parentElement?.querySelector('.textbox')
  const inputs = new Set(
    [own ?? [], wrapper ? selectAll<HTMLInputElement>(wrapper, 'input') : []].flat(),
  )
  const ways = [
    ...BOX_KINDS.map((kind) => () => editor[kind]('setValue', text)),
    ...[...inputs].map(
      (input) => () => fire(Object.assign(input, { value: text }), 'input', 'change'),
    ),
  ]
  return ways.filter(succeeds).length > 0
}

export function readEditor(editor: CellEditor): string {
  const values = BOX_KINDS.map((kind) => attempt(() => editor[kind]('getValue')))
  return [...values, editor[0]?.value].map((value) => String(value ?? '')).find(Boolean) ?? ''
}
