export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms))
}

/** Looks again and again until there is something; answers nothing when the time is up. */
export async function waitFor<Found>(
  look: () => Found | Promise<Found>,
  { timeoutMs = 60_000, everyMs = 500 } = {},
): Promise<Found | undefined> {
  const deadline = Date.now() + timeoutMs
  for (;;) {
    const found = await look()
    if (found) return found
    if (Date.now() >= deadline) return undefined
    await sleep(everyMs)
  }
}

/** The work itself goes on after the time is up. */
export function withTimeout<Result>(
  work: Promise<Result>,
  ms: number,
  message: string,
): Promise<Result> {
  const { promise: timeIsUp, reject } = Promise.withResolvers<never>()
  const timer = setTimeout(() => reject(new Error(message)), ms)
  return Promise.race([work, timeIsUp]).finally(() => clearTimeout(timer))
}
