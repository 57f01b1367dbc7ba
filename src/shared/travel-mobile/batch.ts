/** Travel registrations as a batch: each is paid in full to its first traveller. */

import type { PreparedBatch } from '../reimbursement/batches.ts'
import { toTrimmedText } from '../text.ts'
import { type SettingsBySchool, schoolSettingsOf, type TravelRegistration } from './registration.ts'

export const TRAVEL_ACCOUNTING_SUBJECTS = ['差旅费', '培训费']
export const TRAVEL_SUBJECT_RULE = '记账科目只能选择“差旅费”或“培训费”'

/** By registration id. */
export type TravelSubjectChoices = Record<string, string | undefined>

/** By registration id: the number of the account to pay, where the payee's name does not tell it. */
export type TravelAccountChoices = Record<string, string | undefined>

export interface MissingPayeeBank {
  payeeName: string
  payeeBank: string
  payeeAccount: string
  /** For a payee with several accounts, or one who shares the name with a colleague. */
  choice?: AccountChoice
  /** Of the payee's incomplete row among the bank accounts. */
  bankAccountId?: number
}

interface AccountChoice {
  registrationIds: number[]
  /** Tells two colleagues of one name apart. */
  applicationNos: string[]
  accounts: { payeeBank: string; payeeAccount: string }[]
}

export type PreparedTravelBatch = PreparedBatch & { missingBanks: MissingPayeeBank[] }

export type TravelBatchPrepareResult =
  | { needsBankInfo: true; missingBanks: MissingPayeeBank[]; batchNo: string; date: string }
  | (PreparedTravelBatch & { needsBankInfo?: undefined })

export function splitPayeeAndCompanions(applicant: string) {
  const names = toTrimmedText(applicant).split(/[\s,，、;；]+/)
  const [payeeName = '', ...companions] = names.filter(Boolean)
  return { payeeName, companions }
}

export function reimbursementSubjectForApplication(
  registration: TravelRegistration,
  settingsBySchool: SettingsBySchool,
  choices?: TravelSubjectChoices,
): string {
  return (
    toTrimmedText(choices?.[registration.id]) ||
    toTrimmedText(schoolSettingsOf(registration, settingsBySchool).reimbursementSubject)
  )
}
