import { toCents } from '../../../../shared/money.ts'

export function cents(amount: number | undefined): number {
  return Number.isFinite(amount) ? toCents(amount as number) : 0
}

/** The portal and the payroll may round one cent apart. */
export function amountsAgree(a: number, b: number): boolean {
  return Math.abs(cents(a) - cents(b)) <= 1
}

export function minus(a: number, b: number): number {
  return (cents(a) - cents(b)) / 100
}
