/** Each value once, where it first stands. */
export function distinct<Value>(values: Iterable<Value>): Value[] {
  return [...new Set(values)]
}

/** The plain sum; amounts are added by `sumMoney`, or rounded afterwards. */
export function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0)
}
