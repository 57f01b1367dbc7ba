import { normalizeCodeKey, normalizeIdCardKey } from '../../../shared/identity.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import { isRetiree, namesRetireeAllowance } from '../../../shared/worksheets/salary.ts'
import type { Connection, Row } from '../../app/database/index.ts'
import { listIdCards } from '../identity/index.ts'
import { cellUnder } from './rows.ts'
import type { FileRow } from './values.ts'

/** A cell decides row by row into which worksheet a file goes; the first rule that fits counts. */
export interface RowRoutingRule {
  worksheetName: string
  field: string
  rules: readonly { match: 'empty' | 'non-empty'; target: string }[]
}

export type RowRouter = (row: FileRow) => string | undefined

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

/** Known people stay where they are, whether their allowance comes or goes. */
export function routeByRule(db: Connection, routing: RowRoutingRule): RowRouter {
  const placeOf = retireePlaces(db)
  return (row) => {
    const remark = toTrimmedText(cellUnder(row, routing.field))
    const match = remark === '' ? 'empty' : 'non-empty'
    return placeOf(row, remark) ?? routing.rules.find((rule) => rule.match === match)?.target
  }
}

/**
 * A remark such as 取暖补助 names an allowance and makes no survivor: a retiree whom it moved
 * between the worksheets would be paid in both. Whoever is in both already keeps each batch where
 * it is. Whoever is still active goes to 退休工资, where the import is refused.
 */
function retireePlaces(db: Connection) {
  const [active, retired] = [listIdCards(db, '在职工资'), listIdCards(db, '退休工资')]
  const placedByAllowance = new Set(
    db
      .all('SELECT 证件号码, 工资批次编码, 工资类别名称, 备注一 FROM 其他工资')
      .filter((row) => isRetiree(row) && namesRetireeAllowance(row.备注一))
      .flatMap((row) => [normalizeIdCardKey(row.证件号码), personBatchOf(row)]),
  )
  return (fileRow: FileRow, remark: string) => {
    const fields = ['证件号码', '工资批次编码', '工资类别名称']
    const row = Object.fromEntries(fields.map((field) => [field, cellUnder(fileRow, field)]))
    const idCard = normalizeIdCardKey(row.证件号码)
    const isDecidedByRule = remark !== '' && !namesRetireeAllowance(remark)
    if (!idCard || isDecidedByRule || !isRetiree(row)) return undefined
    if (active.has(idCard)) return '退休工资'
    if (placedByAllowance.has(personBatchOf(row))) return '其他工资'
    if (retired.has(idCard)) return '退休工资'
    return placedByAllowance.has(idCard) ? '其他工资' : undefined
  }
}

function personBatchOf({ 证件号码: idCard, 工资批次编码: batchCode }: Row): string {
  return `${normalizeIdCardKey(idCard)} ${normalizeCodeKey(batchCode)}`
}
