/** Whether the login reaches the unit of the settings. An empty name or code matches nothing. */

import { namesOverlap, type TargetUnit } from '../../../../shared/portal/units.ts'
import { codeForm } from '../../../../shared/text.ts'
import { type Agency, agencyLabel } from '../common/agencies.ts'
import { joinCodeAndName } from '../common/units.ts'

export interface PreflightAgency extends Agency {
  /** Taken from the login itself, for want of a list. */
  single_unit_fallback?: boolean
}

export interface InsuranceUnit {
  code: string
  name: string
}

export class Refusal extends Error {
  readonly details: string[]

  constructor(message: string, details: string[] = []) {
    super(message)
    this.details = details
  }
}

export function matchAgency(agencies: readonly PreflightAgency[], unit: TargetUnit) {
  const { unitImportCode: code, unitFullName: name } = unit
  if (agencies.length === 1) {
    const [agency] = agencies
    const how = agency.single_unit_fallback
      ? '未发现单位选择/单位列表，按当前登录单单位'
      : '单位列表只有一个单位，直接使用'
    return { agency, details: [`${how}：${agencyLabel(agency) || '当前登录单位'}`] }
  }
  if (!code && !name)
    throw new Refusal('系统设置中未填写预算单位编码或单位全称，无法判断一体化单位')

  const ways = [
    {
      wanted: code,
      fits: (agency: Agency) =>
        codeForm(code) && codeForm(agencyLabel(agency)).includes(codeForm(code)),
      one: '单位编码匹配',
      none: '预算单位编码未匹配',
      several: '预算单位编码匹配到多个一体化单位，请检查系统设置',
    },
    {
      wanted: name,
      fits: (agency: Agency) => namesOverlap(agency.agency_name, name),
      one: '单位名称匹配',
      none: '单位名称未匹配',
      several: '单位名称匹配到多个一体化单位，请把系统设置中的单位全称或预算单位编码填准确',
    },
  ]
  const details: string[] = []
  for (const { wanted, fits, one, none, several } of ways.filter(({ wanted }) => wanted)) {
    const matches = agencies.filter(fits)
    if (matches.length > 1) throw new Refusal(several, matches.map(agencyLabel))
    if (matches.length)
      return { agency: matches[0], details: [...details, `${one}：${agencyLabel(matches[0])}`] }
    details.push(`${none}：${wanted}`)
  }
  throw new Refusal('当前一体化账号未匹配到系统设置单位', [
    ...details,
    `系统设置：${joinCodeAndName(code, name)}`,
    `一体化可访问单位：${agencies.map(agencyLabel).join('、')}`,
  ])
}

/** Answers its details; refuses when a row of the insurance import names another unit. */
export function checkInsuranceUnits(
  agency: PreflightAgency,
  units: readonly InsuranceUnit[],
): string[] {
  if (!units.length) return []
  if (agency.single_unit_fallback && !agencyLabel(agency))
    return ['未发现单位选择，按单单位账号跳过保险导入文件单位匹配']
  const isOwn = ({ code, name }: InsuranceUnit) =>
    (codeForm(code) && codeForm(code) === codeForm(agency.agency_code)) ||
    namesOverlap(name, agency.agency_name)
  const foreign = units.filter((unit) => !isOwn(unit))
  if (!foreign.length) return ['保险导入单位与一体化匹配单位一致']
  throw new Refusal('保险导入文件中的单位与一体化匹配单位不一致，已停止推送', [
    ...foreign.map(({ code, name }) => joinCodeAndName(code, name)),
    `一体化匹配单位：${agencyLabel(agency)}`,
  ])
}
