import { explainDatabaseTrouble } from './database-troubles.ts'

const TRANSPORT_PREFIXES = [/^error invoking remote method '[^']*':/i, /^error:/i]

/** What went wrong, for the user: the core's own sentence, or `fallback` when it gave none. */
export function errorMessage(error: unknown, fallback: string): string {
  const given = error instanceof Error ? error.message : String(error ?? '')
  const message = TRANSPORT_PREFIXES.reduce(
    (text, prefix) => text.trim().replace(prefix, ''),
    given,
  )
  const trouble = explainDatabaseTrouble(message)
  // Not “没有保存”: the write may stand, and only what follows it have failed.
  if (trouble) return `操作没有完成：${trouble}`
  return duplicateMessage(message) ?? (message.trim() || fallback)
}

/** The database's own words are "UNIQUE constraint failed: 在职工资.证件号码, 在职工资.工资批次编码". */
function duplicateMessage(message: string): string | undefined {
  const columns = /UNIQUE constraint failed: (.+\..+)/.exec(message)?.[1]
  const names = columns?.split(', ').map((column) => column.slice(column.indexOf('.') + 1))
  return names && `已有“${names.join('”和“')}”相同的记录，没有保存`
}
