import { DatabaseSync } from 'node:sqlite'
import { findUnclassifiedTables } from '../../shared/syncTableRegistry.ts'
import { worksheetNames } from '../worksheets/definitions/index.ts'

/** The start refuses a database with a table that this version doesn't know: nothing may go that far. */
export function assertBackupTablesAreKnown(file: string) {
  const unknown = findUnclassifiedTables(tableNamesIn(file), worksheetNames())
  if (unknown.length)
    throw new Error(
      `这份备份来自更新版本的程序，里面有本机程序还不认识的数据表（${unknown.join('、')}），恢复后程序将不能启动。没有开始恢复，当前数据未改动。请先把这台电脑上的程序升级到做备份时的版本，再恢复`,
    )
}

function tableNamesIn(file: string): string[] {
  using database = new DatabaseSync(file, { readOnly: true })
  return database
    .prepare(`SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name`)
    .all()
    .map(({ name }) => String(name))
}
