/*
 * Stores the bank accounts typed in for payees who lack one, one entry after the other. Accounts
 * already among a payee's choices are skipped; the others are inserted, or updated if an earlier
 * try gave them an id.
 */
import { normalizeAccount } from '../../shared/identity.ts'
import { openEnvelope } from '../../shared/reimbursement/envelope.ts'
import { messageOf } from '../../shared/text.ts'
import type { MissingPayeeBank } from '../../shared/travel-mobile/batch.ts'
import { api } from '../bridge.ts'

/** Stops at the first failure. An entry keeps its new row's id, so a second try adds no second row. */
export async function saveMissingPayeeBanks(entries: MissingPayeeBank[]): Promise<void> {
  for (const entry of entries.filter((it) => !isKnownAccount(it)))
    try {
      // Writing the id back turns the next try into an update, for example when a later entry
      // failed and the user presses save again.
      entry.bankAccountId = await saveBankAccount(entry)
    } catch (cause) {
      // The user sees the payee's name with the reason; the original error is kept as the cause.
      throw new Error(bankAccountSaveError(entry, messageOf(cause)), { cause })
    }
}

/**
 * Compares the normalized input, so an account typed in another notation can still match one on
 * offer.
 */
function isKnownAccount({ choice, payeeAccount }: MissingPayeeBank): boolean {
  const typed = normalizeAccount(payeeAccount)
  return Boolean(choice?.accounts.some((it) => it.payeeAccount === typed))
}

async function saveBankAccount(entry: MissingPayeeBank): Promise<number> {
  const { payeeName, payeeBank, payeeAccount, bankAccountId } = entry
  const row = {
    payee_name: payeeName,
    payee_bank: payeeBank.trim(),
    payee_account: payeeAccount.trim(),
  }
  // created_at is set on insertion alone; a correction of the row keeps its first time.
  if (!bankAccountId) {
    const created_at = new Date().toISOString()
    return openEnvelope(await api.crud.insert('bankAccount', { ...row, created_at })).data
  }
  openEnvelope(await api.crud.update('bankAccount', bankAccountId, row))
  return bankAccountId
}

function bankAccountSaveError({ payeeName, payeeAccount }: MissingPayeeBank, failure: string) {
  // Both words must occur in the message: a unique conflict on another column, or another error,
  // is reported in its own words.
  return /unique/i.test(failure) && /payee_account/i.test(failure)
    ? `${payeeName}：账号 ${payeeAccount.trim()} 已被「银行账号」表里的另一条记录占用，请核对账号`
    : `${payeeName}：${failure || '保存失败'}`
}
