import { messageOf } from '../src/shared/text.ts'

interface Seeds {
  first: number
  last: number
  atOnce: number
}

/** Runs each seed, which answers its steps, and counts what was done and what was refused. */
export async function trySeeds(
  { first, last, atOnce }: Seeds,
  runSeed: (seed: number) => Promise<string[]>,
) {
  // Every core's folder waits for the end of this process to be removed.
  process.setMaxListeners(0)
  const seeds = Array.from({ length: last - first + 1 }, (_, index) => first + index).values()
  const counts: Record<string, { done: number; refused: number }> = {}
  const failed: number[] = []

  async function runSeeds() {
    for (const seed of seeds)
      try {
        for (const step of await runSeed(seed)) {
          const kind = step.replace(/^[PQ] |:.*/g, '')
          counts[kind] ??= { done: 0, refused: 0 }
          counts[kind][step.includes(': refused') ? 'refused' : 'done']++
        }
        console.log(`Seed ${seed} holds`)
      } catch (error) {
        failed.push(seed)
        console.log(messageOf(error))
      }
  }

  await Promise.all(Array.from({ length: atOnce }, runSeeds))
  console.table(counts)
  console.log(failed.length ? `Failed: ${failed.join(', ')}` : 'All seeds hold')
  return failed.length ? 1 : 0
}
