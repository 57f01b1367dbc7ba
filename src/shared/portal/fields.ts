/** The portal spells one field in several ways: the first key that holds something counts. */

import { parseNumberLoose } from '../money.ts'
import { codeForm, withSingleBlanks } from '../text.ts'

export type PortalRow = Record<string, unknown>

export function firstValue(row: PortalRow, ...keys: string[]): unknown {
  return keys.map((key) => row[key]).find((value) => (value ?? '') !== '')
}

export function firstText(row: PortalRow, ...keys: string[]): string {
  return withSingleBlanks(firstValue(row, ...keys))
}

export function firstCode(row: PortalRow, ...keys: string[]): string {
  return codeForm(firstValue(row, ...keys))
}

export function firstAmount(row: PortalRow, ...keys: string[]): number {
  return parseNumberLoose(firstValue(row, ...keys))
}

export const CENT = 0.01
export const HALF_CENT = 0.005

/** An amount of just the margin never exceeds it, whatever floating point has made of it. */
export function exceeds(amount: number, margin: number): boolean {
  return amount - margin > 0.00001
}

export function differ(a: number, b: number, margin: number): boolean {
  return exceeds(Math.abs(a - b), margin)
}

/** Not rounded: the margins are finer than a cent. */
export function totalOf<Item>(items: readonly Item[], amountOf: (item: Item) => number): number {
  return items.reduce((total, item) => total + amountOf(item), 0)
}
