import { normalizeCodeKey, normalizeIdCardKey } from '../../../shared/identity.ts'
import { isSalaryWorksheetName } from '../../../shared/worksheets/personnel.ts'
import { type Connection, quoteIdentifier, type Row } from '../../app/database/index.ts'

/**
 * What a row of a salary worksheet pays: one person in one batch; "" unless it names both. The
 * unique index compares them as they are written, but 011x and 011X are one person.
 */
export function payKeyOf({ 证件号码: idCard, 工资批次编码: batchCode }: Row): string {
  const person = normalizeIdCardKey(idCard)
  const batch = normalizeCodeKey(batchCode)
  return person && batch && `${person} ${batch}`
}

/** The rows of a salary worksheet under what they pay; none for other worksheets. */
export function listPayRows(db: Connection, worksheetName: string): Map<string, Row[]> {
  if (!isSalaryWorksheetName(worksheetName)) return new Map()
  const rows = db.all(`
    SELECT 证件号码, 工资批次编码, 工资类别名称
    FROM ${quoteIdentifier(worksheetName)}`)
  const rowsByPay = Map.groupBy(rows, payKeyOf)
  rowsByPay.delete('')
  return rowsByPay
}
