import { toBase64 } from '../../../../shared/bytes.ts'
import type { PortalSalaryExportFile } from '../../../../shared/portal/salary-initialization.ts'
import { messageOf, withoutReservedSigns } from '../../../../shared/text.ts'
import { agencyLabel } from '../common/agencies.ts'
import { isPageAnswer } from '../common/answers.ts'
import { MENU_IDS } from '../common/menus.ts'
import { postJson } from '../common/requests.ts'
import { createReporter, type Reporter } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import { filterAgencies } from './agencies.ts'
import { SALARY_EXPORT_BOX } from './box.ts'
import {
  type AgencyBatches,
  discoverAgencies,
  type PayBatch,
  probeSalaryTypes,
  readBatches,
  readColumns,
  type SalaryType,
} from './discovery.ts'

/** A workbook without people is smaller. */
const SMALLEST_WORKBOOK_BYTES = 4096

interface SalaryExportOptions {
  menuid?: string
  /** The current one, unless given. */
  month?: string
  /** Probed, unless given. */
  saltypes?: SalaryType[]
  filterUnitName?: string
  filterUnitCode?: string
}

interface Combination {
  agency: AgencyBatches
  type: SalaryType
  batch: PayBatch
}

interface Labels {
  agency: string
  saltype: string
  salbatch: string
}

type Workbook = PortalSalaryExportFile & { size: number }

interface NoData {
  reason: string
  /** Said by an error status, which a portal in trouble gives too. */
  isDoubtful?: boolean
}

interface Exported {
  files: (Labels & Workbook)[]
  /** The portal has no data for these. */
  skipped: (Labels & NoData)[]
  failed: (Labels & { reason: string })[]
}

/** Exports one workbook for each agency, salary type and pay batch of the month. */
export default async function runSalaryExport(
  options: SalaryExportOptions,
): Promise<({ ok: true } & Exported) | { ok: false; error: string }> {
  const { menuid = MENU_IDS.salary, saltypes = [] } = options
  const month = options.month || String(new Date().getMonth() + 1)
  const reporter = createReporter('[salary-export]', SALARY_EXPORT_BOX)
  try {
    const agencies: AgencyBatches[] = []
    for (const agency of await chooseAgencies(menuid, options, reporter))
      agencies.push(await readBatches(menuid, agency))

    if (!saltypes.length) reporter.status('🔍 自动探测工资类别...')
    const given = saltypes.filter(({ saltype_id, saltype_name }) => saltype_id && saltype_name)
    const { types, doubtful } = saltypes.length
      ? { types: given, doubtful: [] }
      : await probeSalaryTypes(menuid, agencies)

    const exported = await exportAll(menuid, month, agencies, types, reporter)
    for (const { type, reason } of doubtful) {
      const labels = { agency: '-', saltype: type.saltype_name, salbatch: '各批次' }
      exported.skipped.push({ ...labels, reason, isDoubtful: true })
    }
    reporter.status(`💾 ${exported.files.length} 个文件待入库...`)
    return { ok: true, ...exported }
  } catch (error) {
    reporter.status(`❌ ${messageOf(error)}`, 'err')
    return { ok: false, error: messageOf(error) }
  }
}

async function chooseAgencies(menuid: string, options: SalaryExportOptions, reporter: Reporter) {
  const agencies = await discoverAgencies(menuid, reporter)
  if (agencies.length > 1)
    return filterAgencies(agencies, options.filterUnitCode ?? '', options.filterUnitName ?? '')
  reporter.status(`🔍 只有一个单位，跳过单位匹配：${agencyLabel(agencies[0])}`)
  return agencies
}

async function exportAll(
  menuid: string,
  month: string,
  agencies: readonly AgencyBatches[],
  types: readonly SalaryType[],
  { status }: Reporter,
): Promise<Exported> {
  const combinations = agencies.flatMap((agency) =>
    types.flatMap((type) =>
      agency.batches
        .slice(0, type.onlyFirstBatch ? 1 : undefined)
        .map((batch) => ({ agency, type, batch })),
    ),
  )
  const count = combinations.length
  status(`📦 ${agencies.length} 单位 × ${types.length} 类别 = ${count} 个组合\n月份：${month}`)
  await sleep(700)

  const exported: Exported = { files: [], skipped: [], failed: [] }
  for (const agency of agencies.filter(({ batches }) => !batches.length)) {
    const { reason = '没有任何批次' } = agency
    exported.failed.push({ agency: agencyLabel(agency), saltype: '-', salbatch: '-', reason })
  }
  for (const [index, combination] of combinations.entries()) {
    const labels = {
      agency: agencyLabel(combination.agency),
      saltype: combination.type.saltype_name,
      salbatch: combination.batch.salbatch_name,
    }
    status(`⏳ 进度 ${index + 1}/${count}\n→ ${Object.values(labels).join(' / ')}`)
    try {
      const outcome = await exportCombination(menuid, month, combination)
      if ('reason' in outcome) exported.skipped.push({ ...labels, ...outcome })
      else exported.files.push({ ...labels, ...outcome })
    } catch (error) {
      exported.failed.push({ ...labels, reason: messageOf(error) })
    }
    await sleep(350)
  }
  return exported
}

/** Answers the workbook, or why the portal has none. */
async function exportCombination(
  menuid: string,
  month: string,
  { agency, type, batch }: Combination,
): Promise<Workbook | NoData> {
  const [firstBatch] = agency.batches
  let { itemIds, reason } = await readColumns(menuid, agency, type, batch)
  if (reason) return { reason, isDoubtful: true }
  if (!itemIds.length && batch !== firstBatch)
    ({ itemIds } = await readColumns(menuid, agency, type, firstBatch))
  if (!itemIds.length) return { reason: '无工资项配置' }

  const unusedFilters = ['name', 'ic_id', 'card_no4', 'sfgz1', 'sfgz2', 'yfgz1', 'yfgz2']
  const response = await postJson(
    '/sal-salary-pro-server/SalExcelController/expExcelPost',
    {
      impType: 2,
      agencyid: agency.agency_id,
      need_total: false,
      month,
      saltypeid: type.saltype_id,
      salbatch_id: batch.salbatch_id,
      salDeptId: '0',
      isExpData: true,
      item_ids: itemIds,
      ...Object.fromEntries(unusedFilters.map((name) => [name, ''])),
    },
    { headers: { 'Content-Type': 'application/json; charset=UTF-8' } },
  )
  const refusal = `expExcelPost HTTP ${response.status}`
  // That is how the portal says that a combination has no data.
  if (response.status >= 500) return { reason: refusal, isDoubtful: true }
  if (!response.ok) throw new Error(refusal)

  const bytes = new Uint8Array(await response.arrayBuffer())
  if (isLoginPage(bytes)) throw new Error('一体化返回的是网页而不是工作簿，登录可能已失效')
  if (bytes.length < SMALLEST_WORKBOOK_BYTES)
    return { reason: `该组合没有数据（${bytes.length} 字节）` }
  const filename = withoutReservedSigns(
    `工资-${agency.agency_code}${agency.agency_name}-${month}月-${type.saltype_name}-${batch.salbatch_name}.xls`,
  )
  return { filename, base64: toBase64(bytes), size: bytes.length }
}

/** A small one would pass for an empty combination. Some workbooks are markup too, but have no form. */
function isLoginPage(bytes: Uint8Array): boolean {
  const text = new TextDecoder().decode(bytes.subarray(0, SMALLEST_WORKBOOK_BYTES))
  return isPageAnswer(text) && /<(form|script)\b/i.test(text)
}
