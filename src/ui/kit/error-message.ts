const TRANSPORT_PREFIXES = [/^error invoking remote method '[^']*':/i, /^error:/i]

/** What went wrong, for the user: the core's own sentence, or `fallback` when it gave none. */
export function errorMessage(error: unknown, fallback: string): string {
  const given = error instanceof Error ? error.message : String(error ?? '')
  const message = TRANSPORT_PREFIXES.reduce(
    (text, prefix) => text.trim().replace(prefix, ''),
    given,
  )
  return message.trim() || fallback
}
