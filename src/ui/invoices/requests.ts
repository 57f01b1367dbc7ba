import { normalizeNameKey } from '../../shared/identity.ts'
import type { SoftDuplicateQuery } from '../../shared/invoices/intake.ts'
import type { Envelope } from '../../shared/reimbursement/envelope.ts'
import type { BankAccount, StoredRow } from '../../shared/reimbursement/tables.ts'
import { messageOf } from '../../shared/text.ts'
import { api } from '../bridge.ts'

/** A request that the frame refused is answered like any other that failed. */
export function answerOf<Answer>(request: Promise<Answer>) {
  return request.catch((error) => ({ success: false as const, error: messageOf(error) }))
}

/** For what the page can do without: nothing when the request failed. */
export async function quietly<Fields>(request: Promise<Envelope<Fields>>) {
  const answer = await answerOf(request)
  return answer.success ? answer : undefined
}

export async function searchBankAccounts(keyword: string): Promise<BankAccount[]> {
  if (!keyword) return []
  const answer = await quietly(api.crud.search('bankAccount', { keyword }))
  return (answer?.data ?? []) as BankAccount[]
}

/** For filling in unasked: none where two colleagues share the name. */
export async function searchAccountsToFill(payee: string): Promise<BankAccount[]> {
  const namesakes = await quietly(api.reimbursement.listNamesakes())
  const isClear = namesakes && !namesakes.data.includes(normalizeNameKey(payee))
  return isClear ? searchBankAccounts(payee) : []
}

export async function findSoftDuplicates(query: SoftDuplicateQuery): Promise<StoredRow[]> {
  return (await quietly(api.invoice.findSoftDuplicates(query)))?.data ?? []
}
