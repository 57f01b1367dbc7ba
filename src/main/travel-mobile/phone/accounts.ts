/** The accounts of those who scan. They live in the cloud, which answers each change with the list. */

import { toTrimmedText } from '../../../shared/text.ts'
import type {
  MobileAccount,
  MobileAccountForm,
  MobilePasswordReset,
} from '../../../shared/travel-mobile/captures.ts'
import { askCloud, listOf } from './cloud.ts'
import { accountCloudConfig } from './config.ts'

export function listMobileAccounts() {
  return askForAccounts('读取扫码账号失败')
}

/**
 * The empty path posts to the account list itself. The role is fixed to 'staff', whatever the form
 * holds.
 */
export function saveMobileAccount(account: MobileAccountForm) {
  return askForAccounts('保存扫码账号失败', [], {
    id: toTrimmedText(account?.id),
    username: toTrimmedText(account?.username),
    display_name: toTrimmedText(account?.displayName),
    password: toTrimmedText(account?.password),
    role: 'staff',
  })
}

/**
 * The id is checked first, so the password is read only once the reset is known to hold one.
 */
export function resetMobileAccountPassword(reset: MobilePasswordReset) {
  const path = [requiredId(reset?.accountId), 'reset-password']
  return askForAccounts('重置扫码账号密码失败', path, { password: toTrimmedText(reset.password) })
}

/** Unbinds the account from the unit; none is ever deleted. */
export function disableMobileAccount(accountId: string) {
  // The empty object matters: a call without json would go out as a GET.
  return askForAccounts('解绑扫码账号失败', [requiredId(accountId), 'disable'], {})
}

/**
 * Without json this only reads the list. An answer that holds no array counts as no accounts.
 */
async function askForAccounts(label: string, path: string[] = [], json?: object) {
  const call = { path: ['mobile-accounts', ...path], json, label }
  const { accounts } = await askCloud(await accountCloudConfig(), call)
  return listOf(accounts) as MobileAccount[]
}

/**
 * The id becomes a segment of the address, so an empty one would ask for a different path.
 */
function requiredId(accountId: unknown): string {
  const id = toTrimmedText(accountId)
  if (!id) throw new Error('缺少扫码账号ID')
  return id
}
