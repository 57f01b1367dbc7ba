/** What the regular staff themselves paid in a month; the declared amounts are held against it. */

import { normalizeIdCardKey } from '../../identity.ts'
import { distinct } from '../../lists.ts'
import { parseNumberLoose, roundMoney, sumMoney } from '../../money.ts'
import type { AmountsByKind } from '../../temp-payroll/insurance-kinds.ts'
import { toTrimmedText } from '../../text.ts'
import type { HistorySalaryRecord } from '../history/history.ts'
import { BACKPAY_ROW_COLUMNS, BACKPAY_SHEET_NAME, backpayAmount } from '../outputs/backpay.ts'
import type { PayrollReportSnapshot } from '../outputs/report.ts'
import type { ParsedSalaryWorkbook } from '../sources/sources.ts'
import { idCardBatchKey, sumOfPeople } from '../tables/salary-people.ts'

export interface PersonalInsuranceBasis {
  headcount: number
  /**
   * Of them, those who lack a contribution that their colleagues pay: newcomers, or people whom
   * another employer insures. They may be declared or not.
   */
  partlyInsuredCount: number
  idCards: string[]
  /** Pension, annuity and unemployment. */
  personal: AmountsByKind
  /** Basic and large medical together. */
  medicalPersonalMerged: number
}

export interface TaxBasis {
  personalTax: number | null
  /** Where the tax comes from, or why it is missing. */
  personalTaxNote: string
}

export interface InsuranceBasis extends PersonalInsuranceBasis, TaxBasis {
  source: 'current-tables' | 'history'
  housingPersonal: number
  names: string[]
}

export interface BasisPerson {
  idCard: string
  name: string
  values: Record<string, unknown>
}

const OWN_CONTRIBUTIONS = ['养老保险缴费', '职业年金缴费', '医疗保险', '失业保险']
const HISTORY_BASIS_SUM_FIELDS = [...OWN_CONTRIBUTIONS, '公积金', '补扣工资', '当月个人所得税']

export function buildInsuranceBasis(
  people: readonly BasisPerson[],
  source: InsuranceBasis['source'],
  tax: TaxBasis,
): InsuranceBasis {
  return {
    source,
    headcount: people.length,
    partlyInsuredCount: countPartlyInsured(people),
    personal: {
      'pension-institution': sumOfPeople(people, '养老保险缴费'),
      annuity: sumOfPeople(people, '职业年金缴费'),
      unemployment: sumOfPeople(people, '失业保险'),
    },
    medicalPersonalMerged: sumOfPeople(people, '医疗保险'),
    housingPersonal: sumOfPeople(people, '公积金'),
    ...tax,
    idCards: people.map(({ idCard }) => idCard),
    names: people.map(({ name }) => name.trim()).filter(Boolean),
  }
}

export function insuranceBasisOfWorkbook(salary: ParsedSalaryWorkbook): PersonalInsuranceBasis {
  const { active, activePeople } = salary
  const idCards = distinct(activePeople.map(({ idCard }) => idCard).filter(Boolean))
  // Cells without a format add up fractions of a cent; declared is what each person pays in cents.
  const paid = (total: number, field: string) =>
    roundMoney(total) === total ? total : sumOfPeople(activePeople, field)
  return {
    headcount: idCards.length,
    partlyInsuredCount: countPartlyInsured(activePeople),
    idCards,
    personal: {
      'pension-institution': paid(active.养老保险, '养老保险缴费'),
      annuity: paid(active.职业年金, '职业年金缴费'),
      unemployment: paid(active.失业保险, '失业保险'),
    },
    medicalPersonalMerged: paid(active.医保大病统筹, '医疗保险'),
  }
}

function countPartlyInsured(people: readonly Pick<BasisPerson, 'values'>[]): number {
  const pays = (field: string) => (person: Pick<BasisPerson, 'values'>) =>
    parseNumberLoose(person.values[field]) !== 0
  const usual = OWN_CONTRIBUTIONS.filter((field) => people.some(pays(field)))
  return people.filter((person) => !usual.every((field) => pays(field)(person))).length
}

/** One entry for each person, from the last record of each of the person's batches. */
export function mergeHistoryActiveRecords(
  records: readonly Pick<HistorySalaryRecord, 'idCard' | 'name' | 'batchId' | 'values'>[],
): BasisPerson[] {
  const latest = new Map(
    records.map((record) => [idCardBatchKey(record.idCard, record.batchId), record]),
  )
  const byPerson = Map.groupBy(latest.values(), ({ idCard }) => normalizeIdCardKey(idCard))
  byPerson.delete('')
  return Array.from(byPerson, ([idCard, batches]) => {
    const [{ name, values }] = batches
    const sums = HISTORY_BASIS_SUM_FIELDS.map((field) => [field, sumOfPeople(batches, field)])
    return {
      idCard,
      name: toTrimmedText(name || values.姓名),
      values: { ...values, ...Object.fromEntries(sums) },
    }
  })
}

/** In the salary-workbook mode only a run's back-pay sheet tells the tax from other deductions. */
export function taxBasisFromReportSnapshot(
  snapshot: Partial<PayrollReportSnapshot> | undefined,
  people: readonly BasisPerson[],
): TaxBasis {
  const sheets = snapshot?.ok && Array.isArray(snapshot.sheets) ? snapshot.sheets : []
  const rows = sheets.find((sheet) => sheet?.name === BACKPAY_SHEET_NAME)?.rows
  if (!Array.isArray(rows)) return missingTax('该期报表缺少完整个税分项快照，请核实历史个税依据')
  if (!rows.every((row) => Array.isArray(row) && row.length > BACKPAY_ROW_COLUMNS.taxDeduction))
    return missingTax('该期报表个税分项快照不完整，请核实历史个税依据')

  const idCards = new Set(people.map(({ idCard }) => idCard))
  const ownRows = rows.filter(([idCard]) => idCards.has(normalizeIdCardKey(idCard)))
  return {
    personalTax: sumMoney(ownRows.map((row) => -backpayAmount(row, 'taxDeduction'))),
    personalTaxNote: '在职个税取该期有效报表保存的个税分项',
  }
}

export function missingTax(personalTaxNote: string): TaxBasis {
  return { personalTax: null, personalTaxNote }
}

export function inseparableError(reason: string): Error {
  return new Error(`本期申报无法可靠分离，已停止生成：${reason}。`)
}
