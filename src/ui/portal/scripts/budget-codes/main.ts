/*
 * Looks up the two salary project codes for one unit. The login is moved to the unit's account set
 * first, because the request for the project list names no unit itself. The list is then read and
 * handed to `pickBudgetProjects`, which makes the choice. Errors on the way come back as `ok:
 * false` with a message instead of being thrown.
 */
import { recordsIn } from '../../../../shared/json.ts'
import type { BudgetProjectCodesResult } from '../../../../shared/portal/budget-codes.ts'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { messageOf } from '../../../../shared/text.ts'
import { enterAccountSet } from '../common/account-sets.ts'
import { MENU_IDS } from '../common/menus.ts'
import { isTimeout, postForm, preheat, readAnswer } from '../common/requests.ts'
import { sleep } from '../common/waiting.ts'
import { pickBudgetProjects } from './projects.ts'

const MENU = `menuid=${MENU_IDS.baseData}`
const ATTEMPTS = 3

/** Reads the codes of the unit's two salary projects from the portal's base data. */
export default async function resolveBudgetProjectCodes(
  unit: TargetUnit,
): Promise<BudgetProjectCodesResult> {
  try {
    await enterAccountSet(unit)
    let rows = await readProjects()
    // Just after a switch of the account set, the list comes empty.
    for (let attempt = 1; !rows.length && attempt < ATTEMPTS; attempt++) {
      // At most two further reads follow the first, each a second later. A list that is still
      // empty goes on to `pickBudgetProjects`, which words that failure.
      await sleep(1000)
      rows = await readProjects()
    }
    return pickBudgetProjects(rows)
  } catch (error) {
    const message = isTimeout(error)
      ? '读取预算项目接口超时，请确认 0101 账号已登录且一体化页面可正常访问'
      : messageOf(error)
    return { ok: false, message }
  }
}

async function readProjects() {
  await preheat(`/gld-web/gl/html/common/BaseInfo.html?${MENU}&_=${Date.now()}`)
  await sleep(500)
  const response = await postForm(
    `/gld-account-server/baseInfo/getBaseInfoListInside?${MENU}`,
    { eleCode: 'DEP_PRO' },
    { timeoutMs: 10_000 },
  )
  if (!response.ok) throw new Error(`读取预算项目失败：HTTP ${response.status}`)
  const type = response.headers.get('content-type')
  // Checked apart from the status, since an answer can be OK and still hold no data. One without a
  // content type is let through to `readAnswer`.
  if (type && !/json/i.test(type))
    throw new Error('一体化返回的不是预算项目数据，请先登录 0101 业务账号后再点自动填入')
  return recordsIn((await readAnswer(response)).data)
}
