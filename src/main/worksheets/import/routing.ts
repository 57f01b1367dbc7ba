import { toTrimmedText } from '../../../shared/text.ts'
import { cellUnder } from './rows.ts'
import type { FileRow } from './values.ts'

/** A cell decides row by row into which worksheet a file goes; the first rule that fits counts. */
export interface RowRoutingRule {
  worksheetName: string
  field: string
  rules: readonly { match: 'empty' | 'non-empty'; target: string }[]
}

const ROW_ROUTING_RULES: readonly RowRoutingRule[] = [
  {
    worksheetName: '退休工资',
    field: '备注一',
    rules: [
      { match: 'non-empty', target: '其他工资' },
      { match: 'empty', target: '退休工资' },
    ],
  },
]

export function findRowRoutingRule(worksheetName: string): RowRoutingRule | undefined {
  return ROW_ROUTING_RULES.find((rule) => rule.worksheetName === worksheetName)
}

export function routeRowToWorksheet(row: FileRow, routing: RowRoutingRule): string | undefined {
  const match = toTrimmedText(cellUnder(row, routing.field)) === '' ? 'empty' : 'non-empty'
  return routing.rules.find((rule) => rule.match === match)?.target
}
