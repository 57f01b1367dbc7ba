import { isRecord } from '../../../../shared/json.ts'
import { toTrimmedText } from '../../../../shared/text.ts'

/** What the portal answers, or a row in it. Nothing in it can be relied on. */
export type PortalAnswer = Record<string, unknown>

/** A page in place of data: the login has ended, or the script runs in the wrong place. */
export function isPageAnswer(body: string): boolean {
  return body.trim().startsWith('<')
}

/** By its status code; an answer without one by its `success` or `ok`. */
export function isAccepted(answer: PortalAnswer | undefined, codes: readonly string[]): boolean {
  const code = fieldOf(answer, 'status_code')
  return code ? codes.includes(code) : answer?.success === true || answer?.ok === true
}

/** The interfaces spell one field in several ways: the first that holds something counts. */
export function fieldOf(row: unknown, ...names: string[]): string {
  return names.map((name) => toTrimmedText(recordOf(row)?.[name])).find(Boolean) ?? ''
}

export function recordOf(value: unknown): PortalAnswer | undefined {
  return isRecord(value) ? value : undefined
}
