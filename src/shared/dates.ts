/** The local date as 2025-03-05. */
export function formatLocalDate(date: Date): string {
  return `${date.getFullYear()}-${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`
}

/** The local date and time as 2025-03-05 14:30:05. */
export function formatLocalDateTime(date: Date): string {
  return date.toLocaleString('sv')
}

/** The local date and time as 20250305143005, for file names. */
export function localTimestamp(date: Date): string {
  const time = [date.getHours(), date.getMinutes(), date.getSeconds()].map(twoDigits)
  return formatLocalDate(date).replaceAll('-', '') + time.join('')
}

export function lastDayOfMonth(date: Date): Date {
  return new Date(date.getFullYear(), date.getMonth() + 1, 0)
}

function twoDigits(number: number) {
  return String(number).padStart(2, '0')
}
