/**
 * Reads that can overtake one another. `begin` makes every earlier read stale and answers a test
 * whether this one still counts.
 */
export function latestOnly() {
  let latest = 0
  return {
    begin(): () => boolean {
      latest += 1
      const own = latest
      return () => own === latest
    },
  }
}
