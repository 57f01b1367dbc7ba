import assert from 'node:assert/strict'
import { setTimeout as pause } from 'node:timers/promises'

/** How long any test waits for anything. It only ends a test that has failed, so it is generous. */
export const PATIENCE_MS = 120_000

/** Looks again and again, and answers the first thing found. */
export async function eventually<Found>(
  look: () => Found,
  { everyMs = 20 } = {},
): Promise<NonNullable<Awaited<Found>>> {
  const deadline = Date.now() + PATIENCE_MS
  for (;;) {
    const found = await look()
    if (found) return found
    assert.ok(Date.now() < deadline, `Never came true: ${look}`)
    await pause(everyMs)
  }
}
