const FORMAT = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
} as const

/**
 * A stored time as the clock on the wall shows it. The database writes UTC, as ISO-8601 or as
 * “2025-03-01 08:00:00”.
 */
export function localTime(stored: string): string {
  const isPlain = /^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/.test(stored)
  const time = new Date(isPlain ? `${stored.replace(' ', 'T')}Z` : stored)
  return Number.isNaN(time.getTime()) ? stored : time.toLocaleString('zh-CN', FORMAT)
}
