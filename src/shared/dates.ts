/** The local date as 2025-03-05. */
export function formatLocalDate(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

/** The local date and time as 2025-03-05 14:30:05. */
export function formatLocalDateTime(date: Date): string {
  return date.toLocaleString('sv')
}

/** The local date and time as 20250305143005, for file names; `separator` goes between the two. */
export function localTimestamp(date: Date, separator = ''): string {
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits)
  return formatLocalDate(date).replaceAll('-', '') + separator + time.join('')
}

/** The same in UTC; with "_" and two decimals of the second it is 20250305_063005_25. */
export function utcTimestamp(date: Date, separator = '', decimals = 0): string {
  const [day, time, fraction] = date.toISOString().replace(/[-:]/g, '').split(/[T.]/)
  return [day, time, fraction.slice(0, decimals)].filter(Boolean).join(separator)
}

export function lastDayOfMonth(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth() + 1, 0)
}

function twoDigits(number: number) {
  return String(number).padStart(2, '0')
}
