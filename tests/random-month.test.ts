import { test } from 'node:test'
import { runRandomMonths } from './support/random-month/index.ts'

// `npm run random-month` takes any other seeds.
for (const seed of [8, 13])
  test(`the portal pays what the tables say or somebody is told, seed ${seed}`, async () => {
    await runRandomMonths(seed)
  })
