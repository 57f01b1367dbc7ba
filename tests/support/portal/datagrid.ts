/**
 * The test portal's data grid, with just the operations and markup that our scripts rely on.
 * `installDatagrid` and the pages' scripts travel into the browser as their own text, so they can
 * use nothing from around them.
 */

import { page } from './area.ts'

export type GridRow = Record<string, unknown>

export interface GridColumn {
  /** `ck` is the column of tick boxes. */
  field: string
  title?: string
  editor?: 'numberbox' | 'textbox'
}

export interface GridOptions {
  columns: GridColumn[]
  frozenColumns?: GridColumn[]
  singleSelect?: boolean
  /** Asked at the start and at each `reload`, which does nothing without it. */
  load?(): GridRow[] | Promise<GridRow[]>
  onSelect?(index: number, row: GridRow): void
  onClickCell?(index: number, field: string): void
  onDblClickCell?(index: number, field: string): void
  /** `typed` holds only what stood in the row's editors. */
  onEndEdit?(index: number, row: GridRow, typed: Record<string, string>): void
}

/** Options make the element a grid; a name calls that operation. Both throw when unknown. */
export type Query = (target: Element | string) => {
  0: HTMLElement
  // biome-ignore lint/suspicious/noExplicitAny: each operation has an answer of its own
  datagrid(method: string | GridOptions, argument?: unknown): any
}

const STYLE = `
  .datagrid { position: relative; margin: 8px 0; border: 1px solid #ccc }
  .datagrid-view { display: flex }
  .datagrid-view2 { flex: 1; min-width: 0; overflow-x: auto }
  .datagrid-view table { border-collapse: collapse; table-layout: fixed; width: 100% }
  .datagrid-view1 table { width: 0 }
  .datagrid-view td { width: 130px; height: 28px; padding: 0 6px; overflow: hidden; white-space: nowrap }
  .datagrid-view td[field=ck] { width: 20px }
  .datagrid-header td { background: #eee }
  .datagrid-row-selected { background: #ffe9a8 }
  .datagrid-mask { position: absolute; inset: 0; background: #fff8 }
  .textbox-text { width: 90% }
  .l-btn { display: inline-block; margin-right: 8px; padding: 0 10px; border: 1px solid #aaa; cursor: pointer }`

/** A page whose `script` is called with `jQuery` and the `values`. */
export function gridPage<Values>(
  title: string,
  body: string,
  script: (jQuery: Query, values: Values) => unknown,
  values?: Values,
): Response {
  // `<` is escaped so that a value holding a closing script tag can't end the script early; the
  // browser reads the escape as the same character. Missing values become null.
  const given = JSON.stringify(values ?? null).replaceAll('<', '\\u003c')
  return page(
    title,
    `<style>${STYLE}</style>${body}<script>(${script})((${installDatagrid})(), ${given})</script>`,
  )
}

export function linkButton(text: string, id = ''): string {
  return `<a class="l-btn" ${id && `id="${id}"`}><span class="l-btn-text">${text}</span></a>`
}

function installDatagrid(): Query {
  // Keyed by the element that was given, which stays in the page inside the panel, so a later
  // query for the same selector finds its grid.
  const grids = new Map<Element, Record<string, (argument: never) => unknown>>()

  function add<Tag extends keyof HTMLElementTagNameMap>(parent: Element, tag: Tag, className = '') {
    return parent.appendChild(Object.assign(document.createElement(tag), { className }))
  }

  function createGrid(element: HTMLElement, options: GridOptions) {
    const panel = Object.assign(document.createElement('div'), { className: 'panel datagrid' })
    // The panel has to take the element's place first; with the element already inside it, there
    // would be no place left to take.
    element.replaceWith(panel)
    panel.append(Object.assign(element, { className: 'easyui-datagrid', hidden: true }))
    const view = add(panel, 'div', 'datagrid-view')
    // `map` hands over the position, so frozen columns make `datagrid-view1` and the others
    // `datagrid-view2`. Both halves exist even without frozen columns, which the row ids and
    // `getColumnFields` count on.
    const halves = [options.frozenColumns ?? [], options.columns].map(drawHalf)
    const columns = halves.flatMap((half) => half.columns)
    // Row indexes, not rows, so they lose their meaning when the list is replaced.
    const selected = new Set<number>()
    const editors = new Map<number, Record<string, HTMLInputElement>>()
    let rows: GridRow[] = []

    function drawHalf(columns: GridColumn[], position: number) {
      const half = add(view, 'div', `datagrid-view${position + 1}`)
      const head = add(add(half, 'div', 'datagrid-header'), 'table', 'datagrid-htable').insertRow()
      for (const { field, title = '' } of columns) {
        const cell = head.insertCell()
        cell.setAttribute('field', field)
        if (field !== 'ck') cell.textContent = title
        else {
          const box = add(add(cell, 'div', 'datagrid-header-check'), 'input')
          Object.assign(box, { type: 'checkbox', onclick: () => markAll(box.checked) })
        }
      }
      return { columns, body: add(add(half, 'div', 'datagrid-body'), 'table', 'datagrid-btable') }
    }

    function drawRow(index: number) {
      // The inputs vanish with the old cells, so the row must no longer count as being edited.
      editors.delete(index)
      for (const [position, half] of halves.entries()) {
        // A new line goes to the end of the table, so rows have to be drawn from 0 upwards when
        // the body is empty.
        const line = half.body.rows[index] ?? half.body.insertRow()
        // One row has a line in each half: for a table `bills`, row 0 is bills_datagrid-row-r2-1-0
        // and bills_datagrid-row-r2-2-0.
        line.id = `${element.id}_datagrid-row-r2-${position + 1}-${index}`
        line.classList.add('datagrid-row')
        line.setAttribute('datagrid-row-index', String(index))
        line.replaceChildren()
        for (const { field } of half.columns) drawCell(line.insertCell(), index, field)
      }
    }

    function drawCell(cell: HTMLElement, index: number, field: string) {
      cell.setAttribute('field', field)
      if (field === 'ck') {
        const box = add(cell, 'input')
        // The browser has already flipped the box when this runs, so `checked` is the new state.
        const onclick = () => mark(index, box.checked)
        return Object.assign(box, { type: 'checkbox', checked: selected.has(index), onclick })
      }
      const text = String(rows[index][field] ?? '')
      Object.assign(add(cell, 'span'), { textContent: text, title: text })
      cell.ondblclick = () => options.onDblClickCell?.(index, field)
      // A click selects but doesn't unselect; the row is marked before `onClickCell` hears of it.
      cell.onclick = () => {
        mark(index, true)
        options.onClickCell?.(index, field)
      }
    }

    /** Ticking and selecting are one thing here. */
    function mark(index: number, isOn: boolean) {
      // Ends calls that change nothing, so `onSelect` runs once when a row becomes selected and
      // not on a further click.
      if (isOn === selected.has(index)) return
      if (isOn && options.singleSelect) markAll(false)
      selected[isOn ? 'add' : 'delete'](index)
      for (const line of halves.map(({ body }) => body.rows[index])) {
        line.classList.toggle('datagrid-row-selected', isOn)
        line.classList.toggle('datagrid-row-checked', isOn)
        for (const box of line.querySelectorAll<HTMLInputElement>('[field=ck] input'))
          box.checked = isOn
      }
      if (isOn) options.onSelect?.(index, rows[index])
    }

    function markAll(isOn: boolean) {
      for (const index of rows.keys()) mark(index, isOn)
      for (const box of panel.querySelectorAll<HTMLInputElement>('.datagrid-header-check input'))
        box.checked = isOn
    }

    async function reload() {
      const mask = add(panel, 'div', 'datagrid-mask')
      // Takes both a list and a promise. If the load fails, the old rows stay and `finally` still
      // removes the mask.
      try {
        if (options.load) loadData(await options.load())
      } finally {
        mask.remove()
      }
    }

    function loadData(loaded: GridRow[]) {
      // Must come before the new rows, as it walks the old ones. With row 4 of 5 selected and 2
      // rows loaded, index 4 would otherwise stay in `selected`.
      markAll(false)
      editors.clear()
      // The list is kept, not copied, so `updateRow` changes the objects that the caller passed.
      rows = loaded
      for (const { body } of halves) body.replaceChildren()
      for (const index of rows.keys()) drawRow(index)
    }

    function beginEdit(index: number) {
      // A second call would put the stored values back over what has been typed.
      if (editors.has(index)) return
      const inputs: Record<string, HTMLInputElement> = {}
      for (const { field, editor } of columns) {
        const cell = view.querySelector(`[datagrid-row-index="${index}"] [field="${field}"]`)
        if (!editor || !cell) continue
        cell.replaceChildren()
        inputs[field] = add(add(cell, 'span', `textbox ${editor}`), 'input', 'textbox-text')
        Object.assign(inputs[field], { type: 'text', value: rows[index][field] ?? '' })
      }
      // Recorded even when no column has an editor; `endEdit` then still calls `onEndEdit`, with
      // an empty `typed`.
      editors.set(index, inputs)
    }

    function endEdit(index: number) {
      const inputs = editors.get(index)
      if (!inputs) return
      // The texts must be read before `updateRow`, which redraws the row and drops its inputs.
      // What comes back is text: a 12 that was edited returns as '12'. `onEndEdit` runs last and
      // sees the row updated.
      const typed = Object.fromEntries(Object.entries(inputs).map(([f, { value }]) => [f, value]))
      updateRow({ index, row: typed })
      options.onEndEdit?.(index, rows[index], typed)
    }

    function updateRow({ index, row }: { index: number; row: GridRow }) {
      Object.assign(rows[index], row)
      drawRow(index)
    }

    // Null when the row isn't being edited or the column has no editor.
    function getEditor({ index, field }: { index: number; field: string }) {
      const input = editors.get(index)?.[field]
      return input ? { field, target: jQuery(input) } : null
    }

    // Calls `load` at once, but the rows come after an `await`, so the grid is registered before
    // they are drawn.
    void reload()
    return {
      getRows: () => rows,
      // In the order of the rows, not of the ticks.
      getSelections: () => rows.filter((_, index) => selected.has(index)),
      getPanel: () => jQuery(panel),
      getColumnFields: (isFrozen: boolean) => halves[isFrozen ? 0 : 1].columns.map((c) => c.field),
      getColumnOption: (field: string) => columns.find((column) => column.field === field) ?? null,
      checkRow: (index: number) => mark(index, true),
      selectRow: (index: number) => mark(index, true),
      selectAll: () => markAll(true),
      uncheckAll: () => markAll(false),
      unselectAll: () => markAll(false),
      scrollTo: (index: number) => halves[1].body.rows[index].scrollIntoView({ block: 'nearest' }),
      refreshRow: drawRow,
      reload,
      loadData,
      beginEdit,
      endEdit,
      updateRow,
      getEditor,
    }
  }

  function jQuery(target: Element | string) {
    const element = (
      typeof target === 'string' ? document.querySelector(target) : target
    ) as HTMLInputElement

    // The method works only inside an element with the class of its kind. `beginEdit` gives its
    // span `textbox` and the column's kind, so a number box answers to both. Setting and getting
    // both return the text that the input now holds.
    const boxOf = (kind: string) => (method: string, value?: unknown) => {
      if (!element.closest(`.${kind}`)) throw new TypeError(`no ${kind}`)
      if (method === 'setValue') element.value = String(value)
      else if (method !== 'getValue') throw new TypeError(`${kind} has no ${method}`)
      return element.value
    }

    function datagrid(method: string | GridOptions, argument?: unknown) {
      if (typeof method === 'object') return void grids.set(element, createGrid(element, method))
      const operation = grids.get(element)?.[method]
      if (!operation) throw new TypeError(`no grid with ${method}`)
      return operation(argument as never)
    }

    const [numberbox, textbox] = ['numberbox', 'textbox'].map(boxOf)
    return { 0: element, length: 1, datagrid, numberbox, textbox }
  }

  // Both names go on `window`, where scripts run in the page from outside find them.
  Object.assign(window, { jQuery, $: jQuery })
  return jQuery
}
