/*
 * Brings the portal session into the unit's account set before a voucher is uploaded. The target
 * is chosen from the listed sets and compared with the set of the session; only a difference leads
 * to a switch, which is then confirmed by reading the session again. Without a list the session's
 * own set is accepted. Whenever the target stays uncertain an error is thrown, which ends the
 * import before the file is sent.
 */
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { listAccountSets, readLogin } from '../common/account-sets.ts'
import { fieldOf } from '../common/answers.ts'
import { sendFrom } from '../common/sending.ts'
import type { Reporter } from '../common/status.ts'
import { type AccountSet, joinCodeAndName, matchAccountSet } from '../common/units.ts'
import { sleep } from '../common/waiting.ts'

const LOOKS_AFTER_SWITCH = 10

/** Where the voucher will be booked. Id and label are empty when the portal does not tell. */
export interface Account {
  id: string
  label: string
  note: string
}

export async function ensureTargetAcctSet(
  unit: TargetUnit,
  { status }: Reporter,
): Promise<Account> {
  const sets = await listAccountSets()
  if (!sets.length) return accountOfLogin()
  // A single set is taken without comparing it with the unit, as there is nothing to choose.
  const target = sets.length === 1 ? sets[0] : chooseAccountSet(sets, unit)
  const account = { id: target.id, label: labelOf(target) }

  const login = await readLogin()
  if (!login?.userId) {
    // Switching needs the user id. With several sets the current one is unknown, so going on could
    // book into the wrong one.
    if (sets.length > 1)
      throw new Error('读取当前会话失败（userSession/user），无法切换账套，已中止导入。')
    return { ...account, note: `当前账号仅一个账套，读取会话失败也按该账套继续：${account.label}` }
  }
  if (login.acctSetId === target.id) return { ...account, note: '当前已是目标账套' }

  status(`🔄 切换账套：${login.acctSetName || login.acctSetId || '当前'} → ${account.label} ...`)
  await switchAccountSet(login.userId, target)
  return { ...account, note: '已自动切换到本单位' }
}

async function accountOfLogin(): Promise<Account> {
  const { acctSetId: id = '', acctSetName = '' } = (await readLogin()) ?? {}
  const label = acctSetName || id
  const note = label
    ? `未读取到账套选择列表，按当前会话账套继续：${label}`
    : '未读取到账套选择列表，按当前一体化会话继续。'
  return { id, label, note }
}

function chooseAccountSet(sets: readonly AccountSet[], unit: TargetUnit) {
  const wanted = joinCodeAndName(unit.unitImportCode, unit.unitFullName)
  if (!wanted)
    throw new Error('当前账号有多个账套，但系统设置中的单位为空，无法确定目标账套，已中止导入。')
  const target = matchAccountSet(sets, unit)
  if (target) return target
  throw new Error(
    `账套列表里没有与本单位（${wanted}）匹配的账套；可选：${sets.map(labelOf).join('、')}。已中止导入。`,
  )
}

async function switchAccountSet(userId: string, target: AccountSet) {
  const query = new URLSearchParams({ userId, acctSetId: target.id, time: String(Date.now()) })
  const { status, isHttpSuccess, answer } = await sendFrom(
    window,
    `/new-framework-engin2/changeAcctSet?${query}`,
    { signal: AbortSignal.timeout(10_000) },
  )
  // A successful HTTP status is not enough: the answer's own code must be 0000.
  if (!isHttpSuccess || fieldOf(answer, 'status_code') !== '0000') {
    const why = fieldOf(answer, 'reason', 'message') || `HTTP ${status}`
    throw new Error(`切换账套请求失败（changeAcctSet：${why}），已中止导入。`)
  }
  // An accepted request does not prove the switch. Ten looks, each after 600 ms, give the session
  // at least 6 seconds to show the new set.
  for (let look = 0; look < LOOKS_AFTER_SWITCH; look++) {
    await sleep(600)
    if ((await readLogin())?.acctSetId === target.id) return
  }
  throw new Error(`切换账套后回读校验不一致（会话仍非「${labelOf(target)}」），已中止导入。`)
}

function labelOf({ codes, name }: AccountSet): string {
  return joinCodeAndName(codes.at(-1) ?? '', name)
}
