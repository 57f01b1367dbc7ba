/*
 * Turns errors into text for the user: `succeeds` runs a piece of work and reports its failure as
 * a toast, with the reason from `reasonOf`.
 */
import { messageOf } from '../../shared/text.ts'
import { errorMessage, showToast } from '../kit/index.ts'

const DUPLICATES: [uniqueColumn: string, text: string][] = [
  ['bank_account.payee_account', '该账号已存在'],
  ['account_subject.name', '该科目名称已存在'],
]

/** Answers whether `work` succeeded; a failure is shown after `heading`, as in “新增失败: …”. */
export async function succeeds(heading: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work()
    return true
  } catch (error) {
    showToast('error', `${heading}: ${reasonOf(error)}`)
    return false
  }
}

export function reasonOf(error: unknown): string {
  // A message with “UNIQUE constraint failed: account_subject.name” gives 该科目名称已存在.
  const isViolated = ([column]: [string, string]) =>
    messageOf(error).includes(`UNIQUE constraint failed: ${column}`)
  return DUPLICATES.find(isViolated)?.[1] ?? errorMessage(error, '原因不明，请重试')
}
