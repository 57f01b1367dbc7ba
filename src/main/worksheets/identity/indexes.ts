/*
 * Creates the indexes on the identity and status columns of the worksheet tables: plain ones for
 * lookups, and unique ones that refuse repeated people. Columns missing from a table are skipped,
 * and an index that exists under its name is left as it is. Where rows already repeat, the unique
 * index is given up with a warning instead of an error.
 */
import { findStatusColumn, isPersonnelWorksheet } from '../../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../../shared/worksheets/worksheets.ts'
import { type Connection, columnNamesOf, quoteIdentifier } from '../../app/database/index.ts'
import { loadWorksheetDefinitions, tableNameOf } from '../definitions/index.ts'
import {
  findDuplicateGroups,
  type IdentityKey,
  identityKeyOf,
  mayRepeatPeople,
} from './duplicates.ts'

const INDEXED_ID_CARD_COLUMNS = [
  ['在职工资', '证件号码'],
  ['退休工资', '证件号码'],
  ['其他工资', '证件号码'],
  ['绩效工资', '证件号码*'],
  ['乡镇补贴', '证件号码*'],
  ['新房补', '证件号码'],
] as const

export function createIdentityAndStatusIndexes(db: Connection) {
  const statusColumns = loadWorksheetDefinitions()
    .filter(isPersonnelWorksheet)
    .map((worksheet) => [worksheet.name, findStatusColumn(worksheet)?.columnName ?? ''] as const)
  for (const [worksheetName, column] of [...INDEXED_ID_CARD_COLUMNS, ...statusColumns]) {
    // Also skips a worksheet without a status column, whose name is '' here.
    if (!columnNamesOf(db, worksheetName).has(column)) continue
    db.exec(`
      CREATE INDEX IF NOT EXISTS ${indexName('idx', worksheetName, column)}
      ON ${quoteIdentifier(worksheetName)} (${quoteIdentifier(column)})`)
  }
}

/** Lets the database itself refuse a second row for a person, wherever one row is the rule. */
export function createIdentityUniqueIndexes(db: Connection) {
  for (const worksheet of loadWorksheetDefinitions()) {
    const key = identityKeyOf(db, worksheet)
    if (!key) continue
    // Earlier versions allowed one row per person even where there may be more.
    if (mayRepeatPeople(worksheet) || key.columns.length > 1)
      db.exec(`DROP INDEX IF EXISTS ${indexName('uniq', worksheet.name, key.idCardColumn)}`)
    // For 在职工资 with batch codes, uniq_在职工资_证件号码 is gone by now, since it would refuse a second
    // batch; this creates uniq_在职工资_证件号码_工资批次编码.
    if (!mayRepeatPeople(worksheet)) createUniqueIndex(db, worksheet, key)
  }
}

function createUniqueIndex(db: Connection, worksheet: WorksheetDefinition, key: IdentityKey) {
  const idCard = quoteIdentifier(key.idCardColumn)
  try {
    // The condition must match the one in findDuplicateGroups, or the rows that block the index
    // would not be those listed.
    db.exec(`
      CREATE UNIQUE INDEX IF NOT EXISTS ${indexName('uniq', worksheet.name, ...key.columns)}
      ON ${tableNameOf(worksheet)} (${key.columns.map(quoteIdentifier).join(', ')})
      WHERE ${idCard} IS NOT NULL AND ${idCard} <> ''`)
  } catch (error) {
    const examples = findDuplicateGroups(db, worksheet, key, 3)
    // Without duplicates the failure has another cause and must not pass as a mere warning.
    if (!examples.length) throw error
    const list = examples.map((group) => `${group.idCard}(${group.count})`).join('、')
    console.warn(
      `无法在 ${worksheet.name}.${key.idCardColumn} 创建身份证唯一索引，存在重复值（示例：${list}），请先在表中清理：${(error as Error).message}`,
    )
  }
}

/**
 * Other characters become "_", so 证件号码* gives idx_绩效工资_证件号码_. A changed scheme would leave the old
 * indexes in place beside new ones.
 */
function indexName(...parts: string[]): string {
  return quoteIdentifier(parts.join('_').replace(/[^A-Za-z0-9\u4e00-\u9fff_]/g, '_'))
}
