/** Records what the user does with the page's elements. */

import { hideSecrets, isPasswordName } from '../../../../shared/masking.ts'
import { withSingleBlanks } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import { selectAll, shownTextOf } from '../common/elements.ts'
import { record } from './buffer.ts'

const PANELS = '.combo-panel, .combobox, .combotree, .combo-p, .panel-list, .panel-body'
const PANEL_ITEMS = '.combobox-item, .tree-node, .menu-item, .l-btn, [data-options], td, li'
const EDITORS = '.datagrid-editable'
const MOST_EDITORS = 20

export function watchActions() {
  for (const kind of ['click', 'pointerdown', 'pointerup'] as const)
    listen(kind, (target, { button, clientX, clientY, pageX, pageY }) =>
      record(kind, { ...describe(target), button, clientX, clientY, pageX, pageY }),
    )
  for (const kind of ['dblclick', 'change', 'submit', 'focusin'] as const)
    listen(kind, (target) => record(kind, describe(target)))
  listen('input', (target) => {
    const fields = describe(target)
    // Digit by digit, the masks of a growing number would give all of it away.
    record('input', {
      ...fields,
      value: fields.value?.replace(/(\d{4})[\d *]{3,}X?/gi, '$1********'),
    })
  })
  listen(
    'keydown',
    (target, { key }) =>
      ['Enter', 'Tab'].includes(key) && record('keydown', { ...describe(target), key }),
  )
  listen('mousedown', recordChoice)
  new MutationObserver((changes) => attempt(() => changes.forEach(recordEditors))).observe(
    document,
    { childList: true, subtree: true },
  )
}

function listen<Kind extends keyof DocumentEventMap>(
  kind: Kind,
  hear: (target: HTMLElement, event: DocumentEventMap[Kind]) => unknown,
) {
  function onEvent(event: DocumentEventMap[Kind]) {
    const node = event.target as HTMLElement
    const target = node.nodeType === Node.ELEMENT_NODE ? node : node.parentElement
    if (target) attempt(() => hear(target, event))
  }
  document.addEventListener(kind, onEvent, true)
}

function recordChoice(target: HTMLElement) {
  const panel = target.closest(PANELS)
  if (!panel) return
  const item = target.closest<HTMLElement>(PANEL_ITEMS) ?? target
  const text = kept(withSingleBlanks(item.textContent), 120)
  const itemValue = kept(item.getAttribute('value') ?? item.dataset.value ?? '', 120)
  if (text) record('combo-select', { ...describe(item), text, panelId: panel.id, itemValue })
}

function recordEditors({ addedNodes, removedNodes, target }: MutationRecord) {
  for (const [kind, nodes] of [
    ['editor-open', addedNodes],
    ['editor-close', removedNodes],
  ] as const)
    for (const node of nodes) {
      if (!(node instanceof HTMLElement)) continue
      const editors = node.matches(EDITORS)
        ? [node]
        : selectAll(node, EDITORS).slice(0, MOST_EDITORS)
      for (const editor of editors) {
        // A removed editor no longer lies in its cell.
        const { field, rowIndex } = placeInGrid(editor) ?? placeInGrid(target as Element) ?? {}
        const input = editor.querySelector('input')
        const display = kept(
          withSingleBlanks((input && typedValue(input)) || editor.textContent),
          80,
        )
        record(kind, { field, rowIndex, display })
      }
    }
}

function describe(element: HTMLElement) {
  const hasValue = element.matches('input, textarea, select')
  return {
    selector: selectorOf(element),
    text: kept(shownTextOf(element).trim(), 120),
    tagName: element.tagName,
    id: element.getAttribute('id') ?? '',
    name: element.getAttribute('name') ?? '',
    value: hasValue ? kept(typedValue(element as HTMLInputElement), 500) : undefined,
    grid: placeInGrid(element),
  }
}

/** By its name too: a button beside the field may have made it readable. */
function typedValue({ type, name, id, value }: HTMLInputElement): string {
  return type === 'password' || isPasswordName(`${name} ${id}`) ? '<password>' : value
}

function kept(text: string, length: number): string {
  return hideSecrets(text.slice(0, 2 * length)).slice(0, length)
}

function selectorOf(element: Element | null, levels = 6): string {
  if (!element || !levels) return ''
  const tag = element.tagName.toLowerCase()
  if (element.getAttribute('id')) return `${tag}#${element.getAttribute('id')}`
  const own = [tag, ...[...element.classList].slice(0, 2)].join('.')
  return [selectorOf(element.parentElement, levels - 1), own].filter(Boolean).join(' > ')
}

function placeInGrid(element: Element) {
  const cell = element.closest('td[field]')
  if (!cell) return undefined
  return {
    field: cell.getAttribute('field'),
    rowIndex: cell.closest('tr')?.getAttribute('datagrid-row-index'),
    gridId: cell.closest('.datagrid-wrap, .datagrid')?.querySelector('table[id]')?.id,
  }
}
