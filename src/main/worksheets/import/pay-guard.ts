/*
 * Refuses a pay file by throwing while its duplicate rows are still there to compare. A row of
 * totals stops it at once; differing names are gathered first, so that one message can show up to
 * six numbers.
 */
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { withoutBlanks } from '../../../shared/text.ts'
import { findNameColumn, isPayWorksheetName } from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { type ImportKey, placeOf } from './plan.ts'
import type { ColumnRow } from './values.ts'

const TOTAL = /^(本页)?[合小总]计$/

/**
 * Of two people under one identity number and pay batch only the later would be paid, and a row of
 * totals would pay everybody once more.
 */
export function assertOnePersonPerNumber(
  worksheet: WorksheetDefinition,
  rows: readonly ColumnRow[],
  key: ImportKey | undefined,
) {
  if (!key || !isPayWorksheetName(worksheet.name)) return
  const nameColumn = findNameColumn(worksheet)?.columnName ?? ''
  const names = new Map<string, string>()
  const shared = new Map<string, Set<string>>()
  for (const row of rows) {
    const idCard = normalizeIdCardKey(row[key.column.columnName])
    const name = withoutBlanks(row[nameColumn])
    // Tested before blank names are skipped, since a row of totals may have no name.
    if (TOTAL.test(idCard))
      throw new Error(
        `导入已暂停：${worksheet.name} 的 Excel 中有“${idCard}”行，会被当成一个人。请删去合计行后，再重新导入。`,
      )
    if (!idCard || !name) continue
    const place = placeOf(row, key)
    // The first row of a place is compared with itself. Two batches of one number are two places;
    // the names 甲, 甲, 乙 in one place give the set 甲、乙.
    const earlierName = names.get(place) ?? name
    names.set(place, name)
    if (earlierName !== name)
      shared.set(idCard, (shared.get(idCard) ?? new Set([earlierName])).add(name))
  }
  if (shared.size)
    throw new Error(
      [
        `导入已暂停：${worksheet.name} 的 Excel 中有 ${shared.size} 个证件号码对应不同的人。`,
        ...[...shared]
          .slice(0, 6)
          .map(([idCard, people]) => `${idCard}：${[...people].join('、')}`),
        '请在 Excel 中更正证件号码或姓名并保存后，再重新导入。',
      ].join('\n'),
    )
}
