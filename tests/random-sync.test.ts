import { test } from 'node:test'
import { runRandomSync } from './support/random-sync/index.ts'

// `npm run random-sync` takes any other seeds.
for (const seed of [1, 2, 3])
  test(`two PCs end up equal and overwrite nothing unseen, seed ${seed}`, async () => {
    await runRandomSync(seed, 60)
  })
