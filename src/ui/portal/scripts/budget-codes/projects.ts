/*
 * Chooses one project for active and one for retired staff from the rows of the portal's project
 * list. Names and codes are compared without blanks, and the result is `ok` only when both
 * projects are found. Otherwise it tells which is missing and offers the first names the list does
 * have.
 */
import type { BudgetProjectCodesResult } from '../../../../shared/portal/budget-codes.ts'
import { withoutBlanks } from '../../../../shared/text.ts'
import { fieldOf, type PortalAnswer } from '../common/answers.ts'

/** In the order of preference. */
const ACTIVE_NAMES = ['事业人员工资']
const RETIRED_NAMES = ['退休提租补贴', '退休人员提租补贴']
const MOST_NAMES_TOLD = 80

interface Project {
  code: string
  name: string
}

export function pickBudgetProjects(rows: readonly PortalAnswer[]): BudgetProjectCodesResult {
  const total = rows.length
  if (!total)
    return {
      ok: false,
      total,
      message: '一体化没有返回预算项目列表，请确认已登录 0101 业务账号且当前账套正确',
    }
  const projects = rows.map((row) => ({
    code: withoutBlanks(fieldOf(row, 'code', 'code1', 'in_code')),
    name: withoutBlanks(fieldOf(row, 'name', 'codename')),
  }))
  const active = pick(projects, ACTIVE_NAMES)
  const retired = pick(projects, RETIRED_NAMES)
  if (active && retired)
    return {
      ok: true,
      activeCode: active.code,
      activeName: active.name,
      retiredCode: retired.code,
      retiredName: retired.name,
      total,
    }

  // Only the first, preferred name of each list is told to the user, even where others were tried.
  const missing = [!active && `“${ACTIVE_NAMES[0]}”`, !retired && `“${RETIRED_NAMES[0]}”`]
  const names = projects.map(({ name }) => name).filter(Boolean)
  return {
    ok: false,
    total,
    availableNames: names.slice(0, MOST_NAMES_TOLD),
    message: `未找到${missing.filter(Boolean).join('、')}对应的预算项目`,
  }
}

/**
 * An exact match of any wanted name beats a longer name that contains one. If the list has
 * “退休提租补贴A” and “退休人员提租补贴”, the second wins, though its wanted name stands later. Projects without
 * a code are passed over.
 */
function pick(projects: readonly Project[], names: readonly string[]): Project | undefined {
  const usable = projects.filter(({ code }) => code)
  const equal = names.flatMap((wanted) => usable.filter(({ name }) => name === wanted))
  const longer = names.flatMap((wanted) => usable.filter(({ name }) => name.includes(wanted)))
  return equal[0] ?? longer[0]
}
