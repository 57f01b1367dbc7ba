import { runRandomSync } from '../tests/support/random-sync/index.ts'
import { trySeeds } from './seeds.ts'

/** `npm run random-sync FIRST LAST [STEPS] [AT_ONCE]`: the random run of two PCs for these seeds. */
export function run(values: readonly string[]) {
  const [first = 1, last = first, stepCount = 100, atOnce = 1] = values.map(Number)
  return trySeeds({ first, last, atOnce }, (seed) => runRandomSync(seed, stepCount))
}
