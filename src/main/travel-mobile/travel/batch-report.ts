/*
 * Builds the report for one travel batch from the chosen registration ids, without storing
 * anything. The ids select the workable registrations, each becomes a numbered line with its
 * subject and bank account, and the lines are then checked for errors and for missing accounts.
 * Errors and missing banks are returned rather than thrown, so the caller decides what stops the
 * batch. Both steps of batch.ts call it with the same kind of order, which lets the second compare
 * its result with the first.
 */
import { normalizeAccount } from '../../../shared/identity.ts'
import { distinct } from '../../../shared/lists.ts'
import { buildReimbursementReport } from '../../../shared/reimbursement/batch-report.ts'
import type { ReimbursementBatchReport, ReportLine } from '../../../shared/reimbursement/batches.ts'
import {
  type AccountSubject,
  type BankAccount,
  defaultSubjectSummary,
  textOf,
} from '../../../shared/reimbursement/tables.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import {
  type MissingPayeeBank,
  reimbursementSubjectForApplication,
  splitPayeeAndCompanions,
  TRAVEL_ACCOUNTING_SUBJECTS,
  TRAVEL_SUBJECT_RULE,
  type TravelAccountChoices,
  type TravelSubjectChoices,
} from '../../../shared/travel-mobile/batch.ts'
import { toFiniteNumber } from '../../../shared/travel-mobile/edit.ts'
import {
  isWorkable,
  type TravelApplications,
  type TravelRegistration,
} from '../../../shared/travel-mobile/registration.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  findActiveReimbursementSource,
  isNamesake,
  listAccountsOf,
  readAccountSubjectsByName,
  readReimbursementUnitIdentity,
} from '../../reimbursement/index.ts'
import { listLocalTravelRegistrations } from './list.ts'

export interface TravelBatchOrder {
  ids: number[]
  date: string
  batchNo: string
  choices?: TravelSubjectChoices
  accounts?: TravelAccountChoices
}

export type TravelBatchReport = ReimbursementBatchReport & { missingBanks: MissingPayeeBank[] }

export function buildTravelBatchReport(db: Connection, order: TravelBatchOrder): TravelBatchReport {
  const { ids, date, batchNo, choices, accounts } = order
  const { applications, settingsBySchool } = selectTravelApplicationsForBatch(db, ids)
  // The unit is taken from the first registration, so the ids must not be empty; selectedIds in
  // batch.ts refuses an empty selection.
  const unit = readReimbursementUnitIdentity(db, textOf(applications[0].unit_name))
  const subjects = readAccountSubjectsByName(db)

  const detailRows = applications.map((registration, index) => {
    const subject = reimbursementSubjectForApplication(registration, settingsBySchool, choices)
    const bank = payeeAccountOf(db, registration, accounts?.[registration.id])
    return detailRowOf(registration, index + 1, bank, subject, subjects.get(subject))
  })
  const errors = detailRows.flatMap((line) =>
    errorsOf(db, line, subjects.has(line.reimbursementSubject)),
  )
  const deptClassOf = (name: string) => subjects.get(name)?.dept_eco_class
  const report = buildReimbursementReport({ batchNo, date, unit, detailRows, errors, deptClassOf })
  return { ...report, missingBanks: missingBanksOf(db, detailRows) }
}

/** In the order of the ids. */
function selectTravelApplicationsForBatch(db: Connection, ids: number[]): TravelApplications {
  const held = listLocalTravelRegistrations(db)
  const workable = new Map(held.applications.filter(isWorkable).map((row) => [row.id, row]))
  // Walks the ids, not the map, to keep the caller's order, which also numbers the lines. An id
  // without a workable registration adds nothing: three ids with one already voided could give two
  // rows, and 2 < 3 throws.
  const applications = ids.flatMap((id) => workable.get(id) ?? [])
  if (applications.length < ids.length)
    throw new Error('部分差旅登记不存在或已不属于未报账状态，请刷新后重试')
  return { applications, settingsBySchool: held.settingsBySchool }
}

/** The order of the fields is part of the fingerprint. */
function detailRowOf(
  registration: TravelRegistration,
  seq: number,
  bank: BankAccount | undefined,
  subjectName: string,
  subject?: AccountSubject,
): ReportLine {
  const { payeeName, companions } = splitPayeeAndCompanions(registration.applicant_name)
  const number = textOf(registration.application_no)
  // Companions 甲 and 乙 with the remark 会议 give “同行：甲、乙；会议”. If either part is empty, the filter
  // below leaves no stray separator.
  const company = companions.length ? `同行：${companions.join('、')}` : ''
  return {
    seq,
    id: registration.id,
    sourceType: 'travel',
    sourceId: registration.id,
    sourceNo: number,
    invoiceNo: number,
    payeeName,
    reimbursementSubject: subjectName,
    amount: toFiniteNumber(registration.total_amount),
    summary:
      toTrimmedText(subject?.default_summary) || defaultSubjectSummary(subjectName || '差旅费'),
    remark: [company, toTrimmedText(registration.remark)].filter(Boolean).join('；'),
    ...bankTextsOf(bank),
    deptEcoClass: toTrimmedText(subject?.dept_eco_class),
  }
}

function errorsOf(db: Connection, line: ReportLine, isSubjectKnown: boolean): string[] {
  const { id, seq, payeeName, reimbursementSubject: subject } = line
  const number = line.sourceNo || id
  const label = `第${seq}行(${payeeName || number})`
  const earlier = findActiveReimbursementSource(db, 'travel', id)
  // Each entry is a text or something falsy, which the flatMap turns into nothing. An empty
  // subject is not also reported as unknown. A missing bank account is no error here:
  // missingBanksOf handles it, because the user can still supply it.
  return [
    earlier && `差旅登记 ${number} 已进入批次 ${earlier.batchNo}`,
    !payeeName && `${label}缺姓名`,
    line.amount <= 0 && `${label}金额无效`,
    !TRAVEL_ACCOUNTING_SUBJECTS.includes(subject) && label + TRAVEL_SUBJECT_RULE,
    subject && !isSubjectKnown && `${label}记账科目「${subject}」不在报账科目表中`,
    !line.deptEcoClass && `${label}缺部门经济科目代码`,
  ].flatMap((error) => error || [])
}

function missingBanksOf(db: Connection, lines: ReportLine[]): MissingPayeeBank[] {
  // Lines without a payee name are left out, since errorsOf already reports them and no account
  // could be looked up.
  const lacking = lines.filter((line) => line.payeeName && !(line.payeeBank && line.payeeAccount))
  const namesakes = new Set(
    distinct(lacking.map(({ payeeName }) => payeeName)).filter((name) => isNamesake(db, name)),
  )
  // Two journeys under one name may be those of two colleagues.
  const groups = Map.groupBy(lacking, ({ payeeName, id }) =>
    namesakes.has(payeeName) ? `${payeeName} ${id}` : payeeName,
  )
  return [...groups.values()].map((own) => {
    const [{ payeeName }] = own
    const accounts = listPayableAccountsOf(db, payeeName)
    // One payee with two accounts and three journeys gives one entry with three registration ids
    // and both accounts to choose from. Namesakes get an entry for each journey, even if only one
    // account or none is known.
    if (accounts.length > 1 || namesakes.has(payeeName)) {
      const registrationIds = own.map(({ id }) => id)
      const applicationNos = own.map((line) => line.sourceNo || String(line.id))
      const choice = { registrationIds, applicationNos, accounts: accounts.map(bankTextsOf) }
      return { payeeName, ...bankTextsOf(), choice }
    }
    // Here the payee has no complete account, because payeeAccountOf would have taken a single
    // one. The newest incomplete row, if there is one, lends its texts and its id to the entry.
    const bank = listAccountsOf(db, payeeName).at(-1)
    return { payeeName, ...bankTextsOf(bank), ...(bank && { bankAccountId: bank.id }) }
  })
}

/** Never guesses between two accounts, or between two colleagues of one name. */
function payeeAccountOf(
  db: Connection,
  { applicant_name }: TravelRegistration,
  chosen?: string,
): BankAccount | undefined {
  const payee = splitPayeeAndCompanions(applicant_name).payeeName
  const accounts = listPayableAccountsOf(db, payee)
  // An account that has been changed since it was chosen is chosen no longer.
  const known = accounts.find((row) => bankTextsOf(row).payeeAccount === normalizeAccount(chosen))
  // A matching choice wins. Without one, a single complete account is taken unless the name is
  // shared; otherwise the line stays without an account and shows up in missingBanksOf.
  return known ?? (accounts.length === 1 && !isNamesake(db, payee) ? accounts[0] : undefined)
}

/** The newest first. */
function listPayableAccountsOf(db: Connection, payee: string): BankAccount[] {
  // Complete means that both bank and account number are filled in. The filter makes a new array,
  // so reversing it leaves the list from listAccountsOf as it was.
  const isWhole = (row: BankAccount) => Object.values(bankTextsOf(row)).every(Boolean)
  return listAccountsOf(db, payee).filter(isWhole).reverse()
}

/**
 * The keys are those of a report line, so the result can be spread into one. Accounts are also
 * compared in this normalized form, on both sides.
 */
function bankTextsOf(bank?: BankAccount) {
  return {
    payeeBank: toTrimmedText(bank?.payee_bank),
    payeeAccount: normalizeAccount(bank?.payee_account),
  }
}
