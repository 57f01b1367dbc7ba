import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { findIdCardColumn, findNameColumn, isPayWorksheetName } from '../../../shared/personnel.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets.ts'
import type { ColumnRow } from './values.ts'

const TOTAL = /^(本页)?[合小总]计$/

/**
 * Of two people under one identity number only the later would be paid, and a row of totals would
 * pay everybody once more.
 */
export function assertOnePersonPerNumber(
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
) {
  if (!isPayWorksheetName(worksheet.name)) return
  const idCardColumn = findIdCardColumn(worksheet)?.columnName ?? ''
  const nameColumn = findNameColumn(worksheet)?.columnName ?? ''
  const names = new Map<string, Set<string>>()
  for (const row of rows) {
    const idCard = normalizeIdCardKey(row[idCardColumn])
    const name = withoutBlanks(row[nameColumn])
    if (TOTAL.test(idCard))
      throw new Error(
        `导入已暂停：${worksheet.name} 的 Excel 中有“${idCard}”行，会被当成一个人。请删去合计行后，再重新导入。`,
      )
    if (idCard && name) names.set(idCard, (names.get(idCard) ?? new Set()).add(name))
  }
  const shared = [...names].filter(([, { size }]) => size > 1)
  if (shared.length)
    throw new Error(
      [
        `导入已暂停：${worksheet.name} 的 Excel 中有 ${shared.length} 个证件号码对应不同的人。`,
        ...shared.slice(0, 6).map(([idCard, people]) => `${idCard}：${[...people].join('、')}`),
        '请在 Excel 中更正证件号码或姓名并保存后，再重新导入。',
      ].join('\n'),
    )
}
