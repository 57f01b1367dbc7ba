/*
 * Tells which account sets a login has and which one it is in, and moves it to the unit's own.
 * `enterAccountSet` reads both at once, picks the target, asks for the switch and then reads the
 * login again until it shows the target. Requests that depend on the account set have to wait for
 * it to finish.
 */
import { recordsIn } from '../../../../shared/json.ts'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { fieldOf, recordOf } from './answers.ts'
import { tryRead } from './requests.ts'
import { type AccountSet, joinCodeAndName, matchAccountSet } from './units.ts'
import { sleep } from './waiting.ts'

const FRAMEWORK = '/new-framework-engin2'
const LOOKS_AFTER_SWITCH = 14

export async function listAccountSets(): Promise<AccountSet[]> {
  const answer = await tryRead(`${FRAMEWORK}/userAcctSets?time=${Date.now()}`)
  return recordsIn(answer?.data).map((row) => ({
    id: fieldOf(row, 'id'),
    codes: [fieldOf(row, 'agency_code'), fieldOf(row, 'code')].filter(Boolean),
    name: fieldOf(row, 'text', 'agency_name', 'name'),
  }))
}

export async function readLogin() {
  const answer = await tryRead(`${FRAMEWORK}/userSession/user?time=${Date.now()}`)
  if (fieldOf(answer, 'status_code') !== '0000') return undefined
  // The login's fields may lie under `data` or directly in the answer.
  const login = recordOf(answer?.data) ?? answer
  return {
    userId: fieldOf(login, 'userId'),
    acctSetId: fieldOf(login, 'acctSetId'),
    acctSetName: fieldOf(login, 'acctSetName'),
  }
}

/** Moves a login that has several account sets to the unit's own, where it then stays. */
export async function enterAccountSet(unit: TargetUnit) {
  const [sets, login] = await Promise.all([listAccountSets(), readLogin()])
  // One set leaves nothing to choose. An empty list also returns here, without a switch or an
  // error.
  if (sets.length <= 1) return
  const target = chooseAccountSet(sets, unit)
  if (!login?.userId) throw new Error('读取当前一体化会话失败，无法自动切换账套')
  if (login.acctSetId === target.id) return

  const [userId, acctSetId] = [login.userId, target.id].map(encodeURIComponent)
  const answer = await tryRead(
    `${FRAMEWORK}/changeAcctSet?userId=${userId}&acctSetId=${acctSetId}&time=${Date.now()}`,
  )
  if (fieldOf(answer, 'status_code') !== '0000')
    throw new Error(`切换账套失败：${fieldOf(answer, 'reason', 'message') || '门户未返回成功'}`)
  // An accepted switch is not enough: the session itself must name the target. 14 looks with 700
  // ms before each allow about 10 seconds plus the reads, and a look that brings no login just
  // counts as not yet.
  for (let look = 0; look < LOOKS_AFTER_SWITCH; look++) {
    await sleep(700)
    if ((await readLogin())?.acctSetId === target.id) return
  }
  throw new Error('切换账套后会话回读仍不是目标账套，请在一体化内确认当前账套')
}

function chooseAccountSet(sets: readonly AccountSet[], unit: TargetUnit): AccountSet {
  // Serves for the check and the error text only; the match itself is made from `unit`.
  const wanted = joinCodeAndName(unit.unitImportCode, unit.unitFullName)
  if (!wanted)
    throw new Error('当前账号有多个账套，但系统设置中的单位编码/名称为空，无法自动切到目标账套')
  const target = matchAccountSet(sets, unit)
  if (target) return target
  const choices = sets.map(({ codes, name }) => joinCodeAndName(codes[0], name))
  throw new Error(`账套列表未匹配到本单位（${wanted}）；可选：${choices.join('、')}`)
}
