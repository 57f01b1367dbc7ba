/*
 * Checks the requested names against the folder, then forks one child at a time, so that no two
 * benchmarks compete for the machine. Figures arrive as messages and become rows while the parent
 * waits. The result is meant as an exit code: 0 if all rows hold, otherwise 1.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { prepareBrowser } from './browser.ts'
import type { Measurement } from './measure.ts'

const folder = join(import.meta.dirname, 'benchmarks')

/** Runs the named benchmarks, or all, each in a process of its own, and prints one table. */
export async function run(names: readonly string[]) {
  const known = readdirSync(folder).map((file) => basename(file, '.ts'))
  const unknown = names.find((name) => !known.includes(name))
  if (unknown) throw new Error(`No benchmark is called ${unknown}. There are: ${known.join(', ')}`)
  prepareBrowser()

  const rows: { benchmark: string; holds: boolean; what: string }[] = []
  for (const benchmark of names.length ? names : known) {
    console.log(`${benchmark}…`)
    const child = fork(join(folder, `${benchmark}.ts`))
    child.on('message', (figure: Measurement) =>
      rows.push({ benchmark, ...figure, holds: figure.value <= figure.limit }),
    )
    // A child killed by a signal has null as its exit code, which also counts as an error below.
    const [exitCode] = await once(child, 'close')
    if (exitCode !== 0) rows.push({ benchmark, what: 'ended with an error', holds: false })
  }
  console.table(rows)
  return rows.every(({ holds }) => holds) ? 0 : 1
}
