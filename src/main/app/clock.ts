let offsetMs = 0

/** The one source of "now": business time must be settable in tests. */
export function now(): Date {
  return new Date(Date.now() + offsetMs)
}

/** From now on the clock runs on from `time`. */
export function setNow(time: Date) {
  offsetMs = time.getTime() - Date.now()
}
