import { namesOverlap, type TargetUnit } from '../../../../shared/portal/units.ts'
import { codeForm } from '../../../../shared/text.ts'

/** A unit of the notice page. Read from the tree, it has only its text. */
export interface Agency {
  id: string
  code: string
  text: string
}

/** By code, else by name. Throws when several fit. */
export function matchAgency(agencies: readonly Agency[], unit: TargetUnit): Agency | undefined {
  const code = codeForm(unit.unitImportCode)
  const byCode = agencies.filter((agency) => {
    const own = codeForm(agency.code)
    return code && ((own && code.endsWith(own)) || (own + codeForm(agency.text)).includes(code))
  })
  const byName = agencies.filter(({ text }) => namesOverlap(text, unit.unitFullName))
  return (
    onlyOne(byCode, '预算单位编码匹配到多个一体化单位：') ??
    onlyOne(byName, '单位名称匹配到多个一体化单位：')
  )
}

function onlyOne(matches: Agency[], complaint: string): Agency | undefined {
  if (matches.length > 1) throw new Error(complaint + matches.map(({ text }) => text).join('、'))
  return matches[0]
}
