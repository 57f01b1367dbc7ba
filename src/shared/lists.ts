/** Each value once, where it first stands. */
export function distinct<Value>(values: Iterable<Value>): Value[] {
  return [...new Set(values)]
}
