/**
 * A declaration that lacks something. The office lists what is still to be declared, so its file
 * shrinks from one download to the next, and in the end none may have all.
 */

import { insuranceKind } from '../../temp-payroll/insurance-kinds.ts'
import {
  aggregateSocialItems,
  partitionSocialRowsByPeriod,
  type SocialDeclarationRow,
} from './declaration.ts'

/** Not 职业年金: many units only book their share of it. */
const PAID_BY_UNIT_TOO = ['pension-institution', 'medical-basic', 'unemployment'] as const

export function describePartialDeclaration(fileName: string): string {
  return `读取的社保文件是“${fileName}”。如果其中只有部分险种，或已申报的险种金额为 0，请把缺少的行补进它的第一张工作表（可从当月其他社保文件复制）并保存；如果“数据导入”文件夹里另有当月完整的社保文件，只需把这个文件移出。然后重新点“工资报账”。`
}

export function warnOfMissingUnitShare(
  rows: readonly SocialDeclarationRow[],
  period: string,
  fileName: string,
): string[] {
  const declaration = aggregateSocialItems(partitionSocialRowsByPeriod(rows, period).current)
  const kinds = PAID_BY_UNIT_TOO.filter(
    (kind) => declaration.get(kind)?.sidesPresent.includes('employer') === false,
  ).map((kind) => insuranceKind(kind).label)
  if (!kinds.length) return []
  return [
    `社保文件“${fileName}”里，${kinds.join('、')}只有个人缴纳的部分，单位缴纳的部分这次不会付。单位部分不用付或已经付过的，可以继续；还要付的，请先不要推送，把缺少的行补进这个文件的第一张工作表并保存，再重新点“工资报账”。`,
  ]
}
