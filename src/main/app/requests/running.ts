const running = new Map<number, string>()
let lastId = 0

/** Lets the automatic sync know that business work is under way; blocks nothing. */
export async function trackRunningOperation<Result>(
  label: string,
  work: () => Result | Promise<Result>,
): Promise<Result> {
  const id = ++lastId
  running.set(id, label)
  try {
    return await work()
  } finally {
    running.delete(id)
  }
}

/** In the order they began. */
export function listRunningOperationLabels(): string[] {
  return [...running.values()]
}

export function countRunningOperations(): number {
  return running.size
}
