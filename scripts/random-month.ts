import { runRandomMonths } from '../tests/support/random-month/index.ts'
import { trySeeds } from './seeds.ts'

/** `npm run random-month FIRST LAST [AT_ONCE]`: the random payroll months for these seeds. */
export function run(values: readonly string[]) {
  const [first = 1, last = first, atOnce = 1] = values.map(Number)
  return trySeeds({ first, last, atOnce }, runRandomMonths)
}
