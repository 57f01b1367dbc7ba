/** The tree of units on the review page, reached through that page's own script library. */

import { recordsIn } from '../../../../shared/json.ts'
import { unitKeyOf } from '../../../../shared/portal/partitions.ts'
import { withSingleBlanks } from '../../../../shared/text.ts'
import { fieldOf, type PortalAnswer, recordOf } from '../common/answers.ts'
import { attempt } from '../common/attempts.ts'
import { globalsOf } from '../common/tool.ts'

type TreeMethod = (name: string, target?: unknown) => unknown

export interface UnitNode {
  /** Empty unless the node holds an agency id. */
  id: string
  code: string
  text: string
}

export interface ReviewUnit {
  code: string
  name: string
}

/**
 * The test is loose: twenty or more hex digits and hyphens in any arrangement. A 36-character UUID
 * passes, a short row number such as 1024 does not.
 */
export function isAgencyId(text: string): boolean {
  return /^[\da-f-]{20,}$/i.test(text)
}

/** Selects and answers the first node, depth first, that may be the unit. */
export function selectUnitNode(page: Document, unit: ReviewUnit): UnitNode | undefined {
  const name = withSingleBlanks(unit.name)
  // An empty name is left out because every text includes the empty string, and the first node
  // would then fit.
  const fits = ({ code, text }: UnitNode) =>
    code === unit.code || text.includes(unit.code) || (name !== '' && text.includes(name))
  for (const tree of treesOf(page)) {
    // Lists a row before its children, which is what makes the search depth first. Children are
    // asked for through the row's target, so a row without one ends its branch.
    const walk = (rows: unknown): PortalAnswer[] =>
      recordsIn(rows).flatMap((row) => [
        row,
        ...(row.target ? walk(tree('getChildren', row.target)) : []),
      ])
    const row = walk(tree('getRoots')).find((row) => fits(nodeOf(row)))
    if (!row) continue
    tree('select', row.target)
    return nodeOf(row)
  }
}

/**
 * Passes over a tree whose selected node has no agency id, such as a grouping node, and goes on to
 * the next tree.
 */
export function selectedUnitNode(page: Document): UnitNode | undefined {
  return treesOf(page)
    .map((tree) => nodeOf(recordOf(tree('getSelected'))))
    .find(({ id }) => id)
}

/** A method that the page lacks, or that fails, finds nothing. */
function treesOf(page: Document): TreeMethod[] {
  // The library comes from the page's own window, since the tree plugin is registered on the
  // jQuery of the frame that shows the tree.
  const { jQuery, $ } = globalsOf(page.defaultView ?? window)
  const library = (jQuery ?? $) as (element: Element) => { tree: TreeMethod }
  return [...page.querySelectorAll('.tree')].map(
    (element) => (name, target) => attempt(() => library(element).tree(name, target)),
  )
}

function nodeOf(row: PortalAnswer | undefined): UnitNode {
  const attributes = row?.attributes
  const id =
    fieldOf(row, 'agency_id', 'agencyId') ||
    fieldOf(attributes, 'agency_id', 'agencyId') ||
    fieldOf(row, 'id') ||
    fieldOf(attributes, 'id')
  // An empty field falls through to the next name. The display text comes last and serves as the
  // code only when no code field is filled.
  const code =
    fieldOf(row, 'CODE', 'code', 'agency_code', 'agencyCode') ||
    fieldOf(attributes, 'CODE', 'code', 'agency_code') ||
    fieldOf(row, 'CODENAME', 'text', 'name')
  const text = withSingleBlanks(fieldOf(row, 'text', 'CODENAME', 'name'))
  return { id: isAgencyId(id) ? id : '', code: unitKeyOf(code), text }
}
