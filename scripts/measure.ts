/** What all benchmarks share. They compare times of one run, so they hold on any machine. */

import type { Page } from 'playwright-core'

export interface Measurement {
  what: string
  value: number
  limit: number
}

/** Hands a figure to the table of `npm run bench`; a benchmark that is run alone prints it. */
export function report(what: string, value: number, limit: number) {
  const measurement: Measurement = { what, value: Number(value.toFixed(2)), limit }
  if (process.send) process.send(measurement)
  else console.log(measurement)
}

/**
 * How many times longer `work` takes than `floor`: the median of rounds taken in turns. `prepare`
 * runs before each of them and is not timed.
 */
export async function ratioOf(
  work: () => unknown,
  floor: () => unknown,
  rounds = 5,
  prepare: () => unknown = () => {},
) {
  const timePrepared = async (timed: () => unknown) => {
    await prepare()
    return timeOf(timed)
  }
  const ratios: number[] = []
  for (let round = 0; round <= rounds; round++)
    ratios.push((await timePrepared(work)) / (await timePrepared(floor)))
  // The first round only warms up.
  return median(ratios.slice(1))
}

export async function timeOf(work: () => unknown): Promise<number> {
  const startedAt = performance.now()
  await work()
  return performance.now() - startedAt
}

export function median(values: readonly number[]): number {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)]
}

/** The longest time between two pictures of the window tells how long it stood still. */
export async function longestStandstill(page: Page, work: () => Promise<unknown>): Promise<number> {
  await page.evaluate(() => {
    const frames: number[] = []
    const count = (time: number) => {
      frames.push(time)
      requestAnimationFrame(count)
    }
    requestAnimationFrame(count)
    Object.assign(globalThis, { frames })
  })
  await work()
  const gaps = await page.evaluate(() => {
    const { frames } = globalThis as unknown as { frames: number[] }
    return frames.slice(1).map((time, index) => time - frames[index])
  })
  return Math.max(...gaps)
}
