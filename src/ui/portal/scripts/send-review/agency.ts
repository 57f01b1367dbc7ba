/** Which unit's salary goes to review. In doubt, none. */

import { recordsIn } from '../../../../shared/json.ts'
import { unitKeyOf } from '../../../../shared/portal/partitions.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { AGENCY_LIST_PATH } from '../common/agencies.ts'
import { fieldOf } from '../common/answers.ts'
import type { Reporter } from '../common/status.ts'
import { ask, askChecked } from './interfaces.ts'
import { isAgencyId, type ReviewUnit, selectedUnitNode, selectUnitNode } from './unit-tree.ts'

interface ReviewAgency extends ReviewUnit {
  id: string
}

/**
 * The ways to find the agency run from the strongest evidence to the weakest: the portal's list,
 * an exact code in the unit tree, the login's only unit, and last a login whose own code equals
 * the configured one. A configured unit without a code goes to agencyOnPage instead. If nothing
 * fits, it throws, so no salary is sent for a guessed unit.
 */
export async function resolveAgency(
  page: Document,
  configured: ReviewUnit,
  menuid: string,
  { note }: Reporter,
): Promise<ReviewAgency> {
  const login = await askChecked('读取登录用户', '/framework-engin2/userSession/user')
  const unit = { code: unitKeyOf(configured.code), name: configured.name }
  if (!unit.code) return agencyOnPage(page, login)
  // The code is the configured one in each case. For the name, the settings win, then the portal's
  // text, then the login's orgName.
  const named = (id: string, name: string) => ({
    id,
    code: unit.code,
    name: unit.name || name || fieldOf(login, 'orgName'),
  })

  const agencies = await listAgencies(menuid)
  const listed = pickListed(agencies, unit)
  // This runs before the listed agency is looked at, so the tree is searched for the unit even
  // when the list has already settled the id.
  const node = selectUnitNode(page, unit)
  if (listed) {
    note(`单位列表${listed.how}：agency_id=${listed.id}（${listed.name}）`)
    return named(listed.id, listed.name)
  }
  // A node that was found is not enough: its code must equal the configured one, or its id is not
  // used.
  if (node?.id && node.code === unit.code) {
    note(`单位树编码精确选中 ${unit.code}，agency_id=${node.id}`)
    return named(node.id, node.text)
  }
  // The login may stand in only when there is neither a list nor a tree node to contradict it. A
  // configured code still fills in if the login has none.
  if (!agencies.length && !node && fieldOf(login, 'orgId')) {
    const own = ownAgencyOf(login)
    note(`未发现单位选择/单位列表，按当前登录单单位送审：agency_id=${own.id}`)
    return { ...own, code: own.code || unit.code }
  }
  if (['orgCode', 'userCode'].some((field) => unitKeyOf(fieldOf(login, field)) === unit.code))
    return named(ownAgencyOf(login).id, '')
  throw new Error(
    `系统设置单位是 ${unit.code}${unit.name && `（${unit.name}）`}，但在当前登录号(${fieldOf(login, 'userCode', 'orgCode') || '未知'})可访问的一体化单位里没定位到它。为避免送错单位，已停止自动送审。请确认本机单位设置正确、且该登录号有权访问该单位。`,
  )
}

async function listAgencies(menuid: string): Promise<ReviewAgency[]> {
  // A failed request counts as an empty list, so resolveAgency goes on to the tree and the login.
  const answer = await ask(`${AGENCY_LIST_PATH}&menuid=${encodeURIComponent(menuid)}`).catch(
    () => undefined,
  )
  return recordsIn(answer?.data)
    .map((row) => ({
      id: fieldOf(row, 'id', 'ID'),
      code: unitKeyOf(fieldOf(row, 'CODE', 'code', 'CODENAME')),
      name: fieldOf(row, 'NAME', 'name', 'CODENAME'),
    }))
    .filter(({ id }) => isAgencyId(id))
}

function pickListed(agencies: readonly ReviewAgency[], { code, name }: ReviewUnit) {
  if (agencies.length === 1) return { ...agencies[0], how: '单位列表只有一个单位，直接使用' }
  // Code matches are looked at before names, and more than one match of either kind throws instead
  // of taking the first. Names must be equal as a whole once blanks are removed; a blank
  // configured name matches nothing.
  const byCode = agencies.filter((agency) => agency.code === code)
  if (byCode.length > 1)
    throw new Error(`系统设置单位编码 ${code} 在一体化匹配到多个单位，无法确定，已停止自动送审。`)
  if (byCode.length) return { ...byCode[0], how: `编码精确匹配 ${code}` }
  const byName = agencies.filter(
    (agency) => name && withoutBlanks(agency.name) === withoutBlanks(name),
  )
  if (byName.length > 1)
    throw new Error('系统设置单位名称在一体化匹配到多个单位，请用编码区分，已停止自动送审。')
  return byName.length ? { ...byName[0], how: '名称精确匹配' } : undefined
}

/** Without a code in the settings, the user's choice on the page counts. */
function agencyOnPage(page: Document, login: unknown): ReviewAgency {
  // Takes the first six digits in a row, so '440101澄阜县实验小学' gives '440101'.
  const sixDigitsOf = (text?: string | null) => /\d{6}/.exec(text ?? '')?.[0]
  const shownCode = sixDigitsOf(page.querySelector('.tree-node-selected .tree-title')?.textContent)
  const ownCode = unitKeyOf(fieldOf(login, 'orgCode'))
  const node = selectedUnitNode(page)
  // A selected node brings its own id, so only the code may have to come from elsewhere: its text
  // first, then the highlighted title, then the login.
  if (node)
    return { id: node.id, code: sixDigitsOf(node.text) ?? shownCode ?? ownCode, name: node.text }
  // The page shows a unit other than the login's, but its id is unknown. Going on would send the
  // login's own salary in its place.
  if (shownCode && shownCode !== ownCode)
    throw new Error(
      `当前选中单位是 ${shownCode}，但暂未读取到该单位的 agency_id。为避免送错单位，已停止自动送审。`,
    )
  return ownAgencyOf(login)
}

function ownAgencyOf(login: unknown): ReviewAgency {
  const id = fieldOf(login, 'orgId')
  if (!id) throw new Error('未读取到当前单位 agency_id，已停止自动送审。')
  return {
    id,
    code: unitKeyOf(fieldOf(login, 'orgCode', 'userCode')),
    name: fieldOf(login, 'orgName'),
  }
}
