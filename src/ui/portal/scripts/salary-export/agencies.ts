import { codeForm } from '../../../../shared/text.ts'
import { type Agency, agencyLabel } from '../common/agencies.ts'

/** The one agency that the code, or else the name, picks; all of them when neither is given. */
export function filterAgencies(agencies: Agency[], code: string, name: string): Agency[] {
  if (!code && !name) return agencies
  const matches = agencies.filter(({ agency_code, agency_name }) =>
    code
      ? codeForm(agency_code + agency_name).includes(codeForm(code))
      : agency_name.includes(name) || name.includes(agency_name),
  )
  if (matches.length === 1) return matches

  const list = (some: Agency[]) => some.map(agencyLabel).join('、')
  const filter = code ? `预算单位编码"${code}"` : `"${name}"`
  if (!matches.length)
    throw new Error(`按${filter}过滤后没有匹配单位。\n可用单位：${list(agencies)}`)
  throw new Error(
    code
      ? `${filter}匹配到多个单位：${list(matches)}`
      : `按${filter}匹配到多个单位，请在系统设置中维护预算单位编码：${list(matches)}`,
  )
}
