/** What can happen to a package on a disk that is carried about. */

import { readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { SAMPLE_DAY } from '../month.ts'
import { packagesIn } from '../two-pcs.ts'
import type { Dice } from './dice.ts'

const EIGHT_DAYS_AGO = Date.parse(SAMPLE_DAY) / 1000 - 8 * 24 * 60 * 60

export class UnreliableFerry {
  readonly #folder: string
  readonly #dice: Dice
  readonly #copies: Buffer[] = []

  readonly mishaps: Record<string, () => void> = {
    'flips a bit': () =>
      this.#change((bytes) => {
        bytes[this.#dice.below(bytes.length)] ^= 1 << this.#dice.below(8)
        return bytes
      }),
    'cuts a package': () =>
      this.#change((bytes) => bytes.subarray(0, this.#dice.below(bytes.length))),
    // Every package was copied before, so a removed one is also held back.
    'removes a package': () => this.#change(() => undefined),
    'brings back the latest packages': () => this.#replay(this.#copies.slice(-4)),
    'replays any old package': () => this.#replay(this.#copies),
    'lay in a drawer for eight days': () => {
      for (const file of packagesIn(this.#folder)) utimesSync(file, EIGHT_DAYS_AGO, EIGHT_DAYS_AGO)
    },
  }

  constructor(folder: string, dice: Dice) {
    this.#folder = folder
    this.#dice = dice
  }

  /** Keeps what lies there now, to bring it back one day. */
  copyPackages() {
    for (const bytes of packagesIn(this.#folder).map((file) => readFileSync(file)))
      if (!this.#copies.some((copy) => copy.equals(bytes))) this.#copies.push(bytes)
  }

  #change(damage: (bytes: Buffer) => Buffer | undefined) {
    const file = this.#dice.pick(packagesIn(this.#folder))
    if (!file) return
    const bytes = damage(readFileSync(file))
    if (bytes) writeFileSync(file, bytes)
    else rmSync(file)
  }

  /** Under a name that sorts before the fresh ones, or after them. */
  #replay(copies: readonly Buffer[]) {
    const name = `数据包-${this.#dice.pick([2024, 2026])}0101-000000-${this.#dice.below(1000)}.zip`
    const bytes = this.#dice.pick(copies)
    if (bytes) writeFileSync(join(this.#folder, name), bytes)
  }
}
