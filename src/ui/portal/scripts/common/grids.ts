/** The portal's data grids, reached through the page's own script library. */

import { recordsIn } from '../../../../shared/json.ts'
import type { PortalAnswer } from './answers.ts'
import { attempt } from './attempts.ts'
import { isVisible, selectAll } from './elements.ts'
import { globalsOf } from './tool.ts'

export interface Grid {
  readonly element: Element
  /** One of the component's operations; it may throw. */
  call(method: string, argument?: unknown): unknown
  /** The grid's own row objects, in its order. */
  rows(): PortalAnswer[]
  selections(): PortalAnswer[]
}

type PageLibrary = (element: Element) => { datagrid(...call: unknown[]): unknown }

export function listGrids(page: Document): Grid[] {
  return [...page.querySelectorAll('table, .easyui-datagrid')].flatMap(
    (element) => gridOf(element) ?? [],
  )
}

/** Nothing when the page has no grid component or the element is no grid. */
export function gridOf(element: Element | null | undefined): Grid | undefined {
  const view = element?.ownerDocument.defaultView
  if (!view) return undefined
  const library = (globalsOf(view).jQuery ?? globalsOf(view).$) as PageLibrary
  const call: Grid['call'] = (...values) => library(element).datagrid(...values)
  const list = (method: string) => attempt(() => call(method))

  if (!Array.isArray(list('getRows'))) return undefined
  return {
    element,
    call,
    rows: () => recordsIn(list('getRows')),
    selections: () => recordsIn(list('getSelections')),
  }
}

/** While a grid fetches its rows, they lie under a mask. */
export function isLoading(page: Document): boolean {
  return selectAll(page, '.datagrid-mask, .datagrid-mask-msg').some(isVisible)
}

/** Clears all ticks and selections, then ticks and selects the rows at these positions. */
export function tickRows(grid: Grid, indexes: readonly number[]) {
  grid.call('uncheckAll')
  grid.call('unselectAll')
  for (const index of indexes) {
    grid.call('checkRow', index)
    grid.call('selectRow', index)
  }
}
