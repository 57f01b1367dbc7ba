/** The unit and the open batch that a salary file goes into. */

import { recordsIn } from '../../../../shared/json.ts'
import { codeForm, messageOf, withoutBlanks } from '../../../../shared/text.ts'
import {
  AGENCY_LIST_PATH,
  type Agency,
  agenciesOfList,
  agencyLabel,
  readLoginAgency,
} from '../common/agencies.ts'
import { fieldOf } from '../common/answers.ts'
import { MENU_IDS } from '../common/menus.ts'
import { postJson, readAnswer, request } from '../common/requests.ts'
import { CODED_BATCHES_PATH, SALARY_BATCHES_PATH } from '../common/salary-module.ts'
import type { Reporter } from '../common/status.ts'

export const SALARY_MENU = `menuid=${MENU_IDS.salary}`

export interface Batch {
  id: string
  code: string
  isEnded: boolean
}

/**
 * A list with entries settles the matter through chooseAgency, which throws when in doubt; the
 * login's own agency is used only when the list is empty. That agency is read with a test that
 * asks for at least one filled value, and it still needs an agency_id, because the batch request
 * is made with it.
 */
export async function discoverAgency(code: string, name: string): Promise<Agency> {
  const agencies = agenciesOfList(await ask(`${AGENCY_LIST_PATH}&${SALARY_MENU}`))
  if (agencies.length) return chooseAgency(agencies, code, name)
  const own = await readLoginAgency((agency) => Object.values(agency).some(Boolean))
  if (!own?.agency_id)
    throw new Error('未发现单位选择，且未读取到当前登录单位 agency_id，无法导入工资')
  return own
}

function chooseAgency(agencies: readonly Agency[], code: string, name: string): Agency {
  if (agencies.length === 1) return agencies[0]
  // Both sides go through the same form before the comparison. The test on form(wanted) matters
  // because each text includes the empty one: a blank code or name would otherwise match all
  // agencies instead of none.
  const matching = (form: (text: string) => string, wanted: string) =>
    agencies.filter((agency) => form(wanted) && form(agencyLabel(agency)).includes(form(wanted)))

  // The code is tried before the name. Several hits by code stop here, without the name being
  // asked to decide between them; only no hit at all leads on to the name.
  const byCode = matching(codeForm, code)
  if (byCode.length > 1)
    throw new Error(`预算单位编码匹配到多个单位：${byCode.map(agencyLabel).join('、')}`)
  const matches = byCode.length ? byCode : matching(withoutBlanks, name)
  if (matches.length === 1) return matches[0]
  throw new Error(
    matches.length
      ? `匹配到多个单位，请在系统设置中把单位全称填完整：${matches.map(({ agency_name }) => agency_name).join('、')}`
      : '当前账号有多个单位，无法自动判断导入单位。请先在系统设置中维护单位全称',
  )
}

export async function discoverBatch(
  { agency_id }: Pick<Agency, 'agency_id'>,
  code: string,
  { status }: Pick<Reporter, 'status'>,
) {
  const list = async (path: string) =>
    recordsIn((await ask(`${path}?${SALARY_MENU}`, { agency_id })).data)
  // Rows without an id are dropped, since the id is what the caller gets back. Only '1' in is_end
  // counts as ended, so a missing or different value leaves the batch open.
  const batches = (await list(SALARY_BATCHES_PATH))
    .map((row) => ({
      id: fieldOf(row, 'salbatch_id'),
      code: codeOf(row),
      isEnded: fieldOf(row, 'is_end') === '1',
    }))
    .filter(({ id }) => id)

  // The second list is fetched only when the file names a code and some batch lacks one. If that
  // fails, the run goes on with a warning: chooseBatch can still take a lone open batch without a
  // code.
  if (code && batches.some((batch) => !batch.code))
    try {
      const coded = await list(CODED_BATCHES_PATH)
      for (const batch of batches)
        batch.code ||= codeOf(
          coded.find(
            (row) => fieldOf(row, 'id', 'ID', 'salbatch_id', 'value', 'code_id') === batch.id,
          ),
        )
    } catch (error) {
      status(`读取批次编码失败，按批次接口原样判断：${messageOf(error)}`, 'warn')
    }

  const told = batches.map(
    ({ id, code, isEnded }) => `${id}（${code || '编码未知'}，${isEnded ? '已结束' : '未结束'}）`,
  )
  status(`一体化工资批次：${told.join('；') || '无'}`)
  // The choice comes after the list has been reported, so the user can see the batches even when
  // chooseBatch throws.
  const { id } = chooseBatch(batches, code)
  status(`目标批次：${id}${code && `（编码 ${code}）`}`)
  return id
}

/** Only an open batch takes a file in. */
export function chooseBatch(batches: readonly Batch[], code: string): Batch {
  const open = batches.filter(({ isEnded }) => !isEnded)
  if (!open.length) throw new Error('没有未结束的工资批次，无法导入')
  // A lone open batch is taken unless both codes are known; then they must agree. For example, a
  // file for 002 with only 001 open falls through to the match below and fails, while a lone batch
  // with a blank code is accepted.
  if (open.length === 1 && !(code && open[0].code)) return open[0]
  if (!code) throw new Error('存在多个未结束的工资批次，文件未指明目标批次，已停止')
  const matches = open.filter((batch) => batch.code === code)
  if (matches.length === 1) return matches[0]
  throw new Error(
    matches.length
      ? `工资批次 ${code} 匹配到多个未结束批次，无法确定目标批次，已停止`
      : `未找到编码为 ${code} 的未结束工资批次，无法确定目标批次，已停止`,
  )
}

/**
 * Takes the first three digits in a row, so '002事业' gives '002'. Text without them gives '', which
 * the callers treat as an unknown code.
 */
function codeOf(row: unknown): string {
  return (
    /\d{3}/.exec(
      fieldOf(row, 'code', 'CODE', 'salbatch_code', 'TEXT', 'name', 'salbatch_name'),
    )?.[0] ?? ''
  )
}

async function ask(path: string, body?: object) {
  const response = await (body ? postJson(path, body) : request(path))
  if (!response.ok) throw new Error(`${path} HTTP ${response.status}`)
  return readAnswer(response)
}
