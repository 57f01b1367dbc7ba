/** What there is to export: the login's agencies, their pay batches and the salary types in use. */

import { recordsIn } from '../../../../shared/json.ts'
import { distinct } from '../../../../shared/lists.ts'
import {
  AGENCY_LIST_PATH,
  type Agency,
  agenciesOfList,
  agencyLabel,
  readLoginAgency,
} from '../common/agencies.ts'
import { fieldOf, recordOf } from '../common/answers.ts'
import { postJson, readAnswer, request } from '../common/requests.ts'
import { preheatSalaryModule, SALARY_BATCHES_PATH } from '../common/salary-module.ts'
import type { Reporter } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'

export interface SalaryType {
  saltype_id: string
  saltype_name: string
  onlyFirstBatch?: boolean
}

export interface PayBatch {
  salbatch_id: string
  salbatch_name: string
}

export interface AgencyBatches extends Agency {
  batches: PayBatch[]
  /** Why the batches could not be read. */
  reason?: string
}

/** From id 1 on. The portal gives ids 5 and 6 each other's number. */
const KNOWN_TYPE_NAMES = [
  '001行政',
  '002事业',
  '003行政离休',
  '004行政退休',
  '006事业退休',
  '005事业离休',
  '007其他',
  '008其他',
  '009其他',
  '010其他',
]
const CANDIDATE_TYPES: SalaryType[] = Array.from({ length: 30 }, (_, index) => ({
  saltype_id: String(index + 1),
  saltype_name: KNOWN_TYPE_NAMES[index] ?? `${threeDigits(index + 1)}工资类别`,
}))

export async function discoverAgencies(menuid: string, { status }: Reporter): Promise<Agency[]> {
  status('🔍 发现单位列表...')
  const listed = await listAgencies(menuid, '')
  if (listed.length) return listed

  status('🔧 单位列表为空，尝试预热菜单上下文...')
  await preheatSalaryModule(menuid)
  await sleep(400)
  const listedNow = await listAgencies(menuid, '（预热后仍失败）')
  if (listedNow.length) return listedNow

  const agency = await readLoginAgency(({ agency_id }) => agency_id, menuid)
  if (!agency) throw new Error('当前账号没有可访问的单位（getAllAgencyHN 返回空）')
  status(`🔧 未发现单位选择，按当前登录单单位导出：${agencyLabel(agency)}`)
  return [agency]
}

async function listAgencies(menuid: string, failureNote: string): Promise<Agency[]> {
  const response = await request(`${AGENCY_LIST_PATH}&menuid=${menuid}`)
  if (!response.ok)
    throw new Error(`发现单位失败：getAllAgencyHN HTTP ${response.status}${failureNote}`)
  return agenciesOfList(await readAnswer(response))
}

export async function readBatches(menuid: string, agency: Agency): Promise<AgencyBatches> {
  const response = await postJson(`${SALARY_BATCHES_PATH}?menuid=${menuid}`, {
    agency_id: agency.agency_id,
  })
  if (!response.ok)
    return { ...agency, batches: [], reason: `getBatchAgency HTTP ${response.status}` }
  const ids = recordsIn((await readAnswer(response)).data).map((row) => fieldOf(row, 'salbatch_id'))
  const batches = distinct(ids.filter(Boolean)).map((salbatch_id, index) => ({
    salbatch_id,
    salbatch_name: `批次${threeDigits(index + 1)}`,
  }))
  return { ...agency, batches }
}

/**
 * The portal has no list of them: a type is in use when some batch has columns for it. One that
 * was answered with an error status is doubtful, unless every unused type is answered that way.
 */
export async function probeSalaryTypes(menuid: string, agencies: readonly AgencyBatches[]) {
  async function probe(type: SalaryType) {
    let refusal = ''
    for (const agency of agencies)
      for (const batch of agency.batches) {
        const { itemIds, reason } = await readColumns(menuid, agency, type, batch)
        await sleep(80)
        if (itemIds.length) return { type, isInUse: true, reason: '' }
        refusal = reason ?? refusal
      }
    return { type, isInUse: false, reason: refusal }
  }

  const probes = []
  for (const type of CANDIDATE_TYPES) probes.push(await probe(type))
  const types = probes.filter(({ isInUse }) => isInUse).map(({ type }) => type)
  if (!types.length)
    throw new Error(
      '未能自动发现可导出的工资类别，请确认当前账号已进入工资模块且该单位有工资类别配置',
    )
  const refused = probes.filter(({ reason }) => reason)
  return { types, doubtful: types.length + refused.length < probes.length ? refused : [] }
}

export async function readColumns(
  menuid: string,
  { agency_id }: Agency,
  { saltype_id }: SalaryType,
  { salbatch_id }: PayBatch,
): Promise<{ itemIds: string[]; reason?: string }> {
  const response = await postJson(
    `/sal-config-pro-server/salSalaryItem/loadSalaryCollection?menuid=${menuid}`,
    { agency_id, saltype_id, salbatch_id },
  )
  const reason = `loadSalaryCollection HTTP ${response.status}`
  // An ended login must not pass for "no data": the tables would be filled from half an export.
  if ([401, 403].includes(response.status)) throw new Error(reason)
  if (!response.ok) return { itemIds: [], reason }
  const { data } = await readAnswer(response)
  const itemIds = recordsIn(recordOf(data)?.itemColList).map((row) => fieldOf(row, 'item_id'))
  return { itemIds: itemIds.filter(Boolean) }
}

function threeDigits(number: number): string {
  return String(number).padStart(3, '0')
}
