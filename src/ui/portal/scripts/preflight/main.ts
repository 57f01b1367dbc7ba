import { recordsIn } from '../../../../shared/json.ts'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { messageOf } from '../../../../shared/text.ts'
import {
  AGENCY_LIST_PATH,
  type Agency,
  agenciesOfList,
  agencyLabel,
  readLoginAgency,
} from '../common/agencies.ts'
import { isTextPresent } from '../common/hidden-frames.ts'
import { MENU_IDS } from '../common/menus.ts'
import { jsonPost } from '../common/requests.ts'
import { preheatSalaryModule, SALARY_BATCHES_PATH } from '../common/salary-module.ts'
import { sendFrom } from '../common/sending.ts'
import {
  checkInsuranceUnits,
  type InsuranceUnit,
  matchAgency,
  type PreflightAgency,
  Refusal,
} from './units.ts'

const MENU = `menuid=${MENU_IDS.salary}`

export interface PreflightInputs extends TargetUnit {
  needsSalary: boolean
  needsInsurance: boolean
  needsVoucher: boolean
  insuranceUnits: InsuranceUnit[]
}

export interface PushPreflightResult {
  ok: boolean
  message: string
  details: string[]
  matchedAgency?: PreflightAgency
  agencies: PreflightAgency[]
}

/** Makes sure, before anything is sent, that the push would go into the right unit. */
export default async function runIntegrationPushPreflight(
  inputs: PreflightInputs,
): Promise<PushPreflightResult> {
  let agencies: PreflightAgency[] = []
  try {
    agencies = await discoverAgencies()
    const { agency, details: matching } = matchAgency(agencies, inputs)
    const details = [
      agency.single_unit_fallback
        ? '已登录一体化：未发现单位选择，按当前登录单单位继续'
        : `已登录一体化：读取到 ${agencies.length} 个可访问单位`,
      ...matching,
      ...checkInsuranceUnits(agency, inputs.insuranceUnits),
    ]
    if (inputs.needsSalary) details.push(await checkSalaryModule(agency))
    if (inputs.needsInsurance) details.push(menuHint('集中支付'))
    if (inputs.needsVoucher) details.push(menuHint('凭证管理'))
    return { ok: true, message: '一体化推送前检测通过', details, matchedAgency: agency, agencies }
  } catch (error) {
    return error instanceof Refusal
      ? { ok: false, message: error.message, details: error.details, agencies }
      : { ok: false, message: `一体化推送前检测失败：${messageOf(error)}`, details: [], agencies }
  }
}

async function discoverAgencies(): Promise<PreflightAgency[]> {
  const reads = []
  while (reads.length < 2) {
    await preheatSalaryModule()
    const list = await read(`${AGENCY_LIST_PATH}&${MENU}`)
    const agencies = agenciesOfList(list.answer ?? {})
    if (agencies.length) return agencies
    reads.push(list)
  }

  const own = await readLoginAgency((agency) => Object.values(agency).some(Boolean))
  if (own) return [{ ...own, single_unit_fallback: true }]
  if (reads.some(({ answer }) => answer))
    throw new Refusal('未读取到一体化可访问单位，请先登录一体化并进入工资模块后再推送')
  throw new Refusal('无法读取一体化单位列表，请确认已登录一体化系统，且账号有工资单位权限', [
    `读取单位列表失败 HTTP ${reads[0].status}`,
  ])
}

async function checkSalaryModule(agency: Agency): Promise<string> {
  const { agency_id } = agency
  if (!agency_id) return '未发现单位选择，且当前登录单位未返回 agency_id，已跳过工资批次预检'
  const { status, answer } = await read(`${SALARY_BATCHES_PATH}?${MENU}`, jsonPost({ agency_id }))
  if (!answer) throw new Refusal('工资模块检测失败：无法读取工资批次', [`HTTP ${status}`])
  const { length } = recordsIn(answer.data)
  if (!length)
    throw new Refusal('工资模块检测失败：当前单位没有可用工资批次', [
      `单位：${agencyLabel(agency)}`,
    ])
  return `工资模块可访问，已读取到 ${length} 个批次`
}

function menuHint(menu: string): string {
  return isTextPresent(menu) ? `${menu}菜单可见` : `未在当前页看到${menu}菜单，后续会自动尝试导航`
}

/** No answer when the read has failed; an empty body is an answer without data. */
async function read(path: string, options?: RequestInit) {
  const { status, isHttpSuccess, text, answer } = await sendFrom(window, path, options)
  return { status, answer: isHttpSuccess ? (text.trim() ? answer : {}) : undefined }
}
