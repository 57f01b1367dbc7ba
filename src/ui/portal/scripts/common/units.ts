import { namesOverlap, type TargetUnit } from '../../../../shared/portal/units.ts'
import { codeForm, withoutBlanks } from '../../../../shared/text.ts'

export interface AccountSet {
  id: string
  /** The portal gives a set up to two. */
  codes: string[]
  name: string
}

export function joinCodeAndName(code: string, name: string): string {
  return [code, name].filter(Boolean).join(' ')
}

/** The whole list is searched for each kind of match before a looser one is tried. */
export function matchAccountSet<Set extends AccountSet>(
  sets: readonly Set[],
  unit: TargetUnit,
): Set | undefined {
  const code = codeForm(unit.unitImportCode)
  const name = withoutBlanks(unit.unitFullName)
  const byCode = (fits: (own: string) => boolean) =>
    sets.find((set) => set.codes.map(codeForm).some((own) => code && own && fits(own)))
  return (
    byCode((own) => own === code) ??
    byCode((own) => own.endsWith(code) || code.endsWith(own)) ??
    sets.find((set) => name && withoutBlanks(set.name) === name) ??
    sets.find((set) => namesOverlap(set.name, name))
  )
}
