/** A form writes only what was changed in it, and only over what it was opened with. */

type Fields = Readonly<Record<string, unknown>>

/** The fields of `values` that the form did not open with. */
export function changedFields<Values extends Fields>(
  opened: Fields,
  values: Values,
): Partial<Values> {
  const changes: Partial<Values> = {}
  for (const key in values) if (!isSame(values[key], opened[key])) changes[key] = values[key]
  return changes
}

/** Some fields of a row; null for what it lacks. */
export function fieldsOf<Value>(
  row: Readonly<Record<string, Value>>,
  fields: readonly string[],
): Record<string, Value | null> {
  return Object.fromEntries(fields.map((field) => [field, row[field] ?? null]))
}

/**
 * The fields of `opened` that were changed elsewhere since, with what is stored in them now; nothing
 * when there is none. Who wrote the same elsewhere is in nobody's way.
 */
export function newerFields<Value>(
  stored: Readonly<Record<string, Value>>,
  opened: Fields,
  changes: Fields,
): Record<string, Value | null> | undefined {
  const moved = Object.keys(opened).filter(
    (key) => !isSame(stored[key], opened[key]) && !isSame(stored[key], changes[key]),
  )
  return moved.length ? fieldsOf(stored, moved) : undefined
}

export function describeNewerFields(newer: Fields, labelOf = (field: string) => field): string {
  const fields = Object.entries(newer).map(([field, value]) =>
    isSame(value, '') ? `“${labelOf(field)}”已被清空` : `“${labelOf(field)}”已改为“${value}”`,
  )
  return `表单打开后，${fields.join('，')}，所以没有保存。请核对；再点一次“保存”，就以您填的为准`
}

/** An empty field and a missing one are the same. */
function isSame(one: unknown, other: unknown): boolean {
  return String(one ?? '') === String(other ?? '')
}
