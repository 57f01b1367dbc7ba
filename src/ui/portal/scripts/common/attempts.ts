/** For calls into the portal's pages, which throw at whatever they lack or keep to themselves. */
export function attempt<Result>(call: () => Result): Result | undefined {
  try {
    return call()
  } catch {
    return undefined
  }
}

export function succeeds(call: () => unknown): boolean {
  return attempt(() => [call()]) !== undefined
}
