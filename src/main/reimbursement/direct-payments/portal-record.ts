import { isRecord } from '../../../shared/json.ts'
import { withoutBlanks, withSingleBlanks } from '../../../shared/text.ts'

const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i
const CODE_AND_NAME = /^([a-z\d][\w.-]+)[\s_:：-]+(.+)$/i

/** Where a value with a code and a name may stand. */
export interface CodedSources {
  full: string[]
  code: string[]
  name: string[]
}

export type PortalRecord = ReturnType<typeof portalRecordOf>

/** Reads a record of the portal. A value may have several names: the first that is filled counts. */
export function portalRecordOf(source: unknown) {
  const record = isRecord(source) ? source : { value: source }
  const byLooseName = new Map(Object.entries(record).map(([key, value]) => [loose(key), value]))

  function text(...names: string[]): string {
    for (const name of names) {
      const found = withSingleBlanks(record[name]) || withSingleBlanks(byLooseName.get(loose(name)))
      if (found) return found
    }
    return ''
  }

  function amount(...names: string[]): number | null {
    const digits = text(...names).replace(/,|\s*%$/g, '')
    return DECIMAL.test(digits) && Number.isFinite(Number(digits)) ? Number(digits) : null
  }

  function wholeNumber(...names: string[]): number | null {
    const number = amount(...names)
    return number === null ? null : Math.trunc(number)
  }

  function coded(sources: CodedSources): [full: string, code: string, name: string] {
    const [full, code, name] = [sources.full, sources.code, sources.name].map((names) =>
      text(...names),
    )
    if (code || name) return [full || `${code} ${name}`.trim(), code, name]
    const parts = CODE_AND_NAME.exec(full)
    return parts ? [full, parts[1], parts[2]] : [full, '', full]
  }

  return { text, amount, wholeNumber, coded }
}

function loose(name: string) {
  return withoutBlanks(name)
    .replace(/[()（）]/g, '')
    .toLowerCase()
}
