import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { findIdCardColumn, findNameColumn, isPayWorksheetName } from '../../../shared/personnel.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets.ts'
import type { Connection } from '../../app/database/index.ts'
import { listPayRows, payKeyOf } from '../identity/index.ts'
import { type RowRoutingRule, routeRowToWorksheet } from './routing.ts'
import { cellUnder, type FileRow } from './rows.ts'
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

/**
 * Refuses a file that sends pay to another worksheet than before, because of a new remark: it would
 * stand in both. Somebody whom the file itself lists for both may have two kinds of pay.
 */
export function assertPayHasNotMoved(
  db: Connection,
  rows: readonly FileRow[],
  routing: RowRoutingRule,
) {
  const worksheets = routing.rules.map(({ target }) => target)
  const stored = new Map(worksheets.map((name) => [name, listPayRows(db, name)]))
  const pays = rows.map((row) => ({
    target: routeRowToWorksheet(row, routing) ?? '',
    key: payKeyOf({
      证件号码: cellUnder(row, '证件号码'),
      工资批次编码: cellUnder(row, '工资批次编码'),
    }),
    category: toTrimmedText(cellUnder(row, '工资类别名称')),
    name: toTrimmedText(cellUnder(row, '姓名')),
  }))
  const inFile = new Set(pays.map(({ target, key }) => `${target} ${key}`))
  const moved = pays.flatMap(({ target, key, category, name }) => {
    const former = worksheets.find(
      (worksheet) =>
        !inFile.has(`${worksheet} ${key}`) &&
        stored
          .get(worksheet)
          ?.get(key)
          ?.some((row) => toTrimmedText(row.工资类别名称) === category),
    )
    return former && !stored.get(target)?.has(key) ? `${name}：「${former}」→「${target}」` : []
  })
  if (moved.length)
    throw new Error(
      [
        `导入已暂停，本文件未写入任何数据：有 ${moved.length} 人在文件里按“${routing.field}”归入另一张工资表，导入后同一笔工资会出现两次。`,
        ...moved.slice(0, 6),
        '请先在原工资表中删去他们的记录，再重新导入。',
      ].join('\n'),
    )
}
