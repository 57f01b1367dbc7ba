const TROUBLES: [databaseMessage: string, explanation: string][] = [
  ['database or disk is full', '磁盘已满，请清理磁盘后重试'],
  ['database is locked', '数据正被其他程序占用，请稍后重试'],
  ['readonly database', '数据库文件是只读的，请取消只读属性后重试'],
]

/** For what only keeps the database from its work and harms no data: its own words are English. */
export function explainDatabaseTrouble(message: string): string | undefined {
  return TROUBLES.find(([databaseMessage]) => message.includes(databaseMessage))?.[1]
}
