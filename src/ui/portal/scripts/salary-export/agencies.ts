import { fieldOf, type PortalAnswer, recordOf } from '../common/answers.ts'
import { codeForm, joinCodeAndName } from '../common/units.ts'

/** A unit as the salary module knows it. */
export interface Agency {
  agency_id: string
  agency_code: string
  agency_name: string
}

export function agencyLabel({ agency_code, agency_name }: Agency): string {
  return joinCodeAndName(agency_code, agency_name)
}

export function agencyOfRow(row: PortalAnswer): Agency {
  return {
    agency_id: fieldOf(row, 'id', 'ID', 'agency_id', 'agencyId'),
    agency_code: fieldOf(row, 'CODE', 'code', 'agency_code', 'agencyCode'),
    agency_name: fieldOf(row, 'NAME', 'name', 'CODENAME', 'agency_name', 'agencyName'),
  }
}

export function agencyOfLogin(answer: PortalAnswer | undefined): Agency {
  const login = recordOf(answer?.data) ?? recordOf(answer?.user) ?? answer
  const ids = ['agency_id', 'agencyId', 'orgId', 'org_id', 'belongOrgId', 'belong_org_id']
  const codes = ['agency_code', 'agencyCode', 'orgCode', 'org_code', 'budgetUnitCode', 'unitCode']
  const names = ['agency_name', 'agencyName', 'orgName', 'org_name', 'unitName', 'name']
  return {
    agency_id: fieldOf(login, ...ids),
    agency_code: fieldOf(login, ...codes, 'userCode', 'code').replace(/-0101$/, ''),
    agency_name: fieldOf(login, ...names),
  }
}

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
