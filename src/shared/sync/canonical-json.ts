/** The text that both PCs hash: the same for equal values, in whatever order they were built. */
export function syncCanonicalJson(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, syncCanonicalJson).join(',')}]`
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  const record = value as Record<string, unknown>
  const members = Object.keys(record)
    .filter((name) => record[name] !== undefined)
    .sort()
    .map((name) => `${JSON.stringify(name)}:${syncCanonicalJson(record[name])}`)
  return `{${members.join(',')}}`
}
