import { onScopeDispose, ref } from 'vue'

/**
 * Reads that can overtake one another. `begin` makes every earlier read stale and answers a test
 * whether this one still counts. None does once the page has gone: after a logout its reads are
 * refused.
 */
export function latestOnly() {
  let latest = 0
  onScopeDispose(() => {
    latest += 1
  }, true)
  return {
    begin(): () => boolean {
      latest += 1
      const own = latest
      return () => own === latest
    },
  }
}

/**
 * For a read that others wait for before they go on: whoever has asked for one that is overtaken, by
 * a sync, say, waits for the last one and gets its answer.
 */
export function followLatest<Values extends unknown[], Answer>(
  read: (...values: Values) => Promise<Answer>,
) {
  let latest: Promise<Answer>
  return (...values: Values): Promise<Answer> => {
    const own: Promise<Answer> = read(...values).then((answer) =>
      own === latest ? answer : latest,
    )
    latest = own
    return own
  }
}

interface Reading<Answer> {
  read(): Promise<Answer>
  take(answer: Answer): unknown
  fail(error: unknown): void
}

/** Only the last read is taken or reported as failed; `isRunning` holds until that one has ended. */
export function useLatestRead() {
  const reads = latestOnly()
  const isRunning = ref(false)
  return {
    isRunning,
    async run<Answer>({ read, take, fail }: Reading<Answer>): Promise<void> {
      const isLatest = reads.begin()
      isRunning.value = true
      try {
        const answer = await read()
        if (isLatest()) await take(answer)
      } catch (error) {
        if (isLatest()) fail(error)
      } finally {
        if (isLatest()) isRunning.value = false
      }
    },
    abandon() {
      reads.begin()
      isRunning.value = false
    },
  }
}
