import { withoutBlanks } from '../text.ts'

/** One contains the other, a code in front aside. An empty name agrees with none. */
export function unitNamesAgree(first: string, second: string): boolean {
  const [a, b] = [first, second].map((name) => withoutBlanks(name).replace(/^\d{3,}/, ''))
  return a !== '' && b !== '' && (a.includes(b) || b.includes(a))
}
