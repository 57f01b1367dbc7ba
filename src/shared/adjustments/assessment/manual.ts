/** The manual mode: the request says what each file holds and who its people are. */

import { isSameName } from '../../identity.ts'
import { distinct } from '../../lists.ts'
import { roundCentsHalfAway } from '../../money.ts'
import {
  type AssessedEntry,
  amountOfRow,
  assertRowOfUnit,
  assessedValues,
  cellText,
  type InspectedAssessmentFile,
  idCardOfRow,
  monthOfRow,
  NO_COMPLETE_PERSON,
  pensionKindOf,
  storeAmount,
  visitAssessmentRows,
} from './source-rows.ts'
import type {
  AssessedValues,
  AssessmentContext,
  AssessmentIdentification,
  AssessmentPersonMonth,
  InsuranceAssessmentRequest,
} from './types.ts'

export function computeManualAssessmentAmounts(
  { employment, excludedIds }: InsuranceAssessmentRequest,
  files: readonly InspectedAssessmentFile[],
  context: AssessmentContext,
): AssessmentIdentification {
  // Keyed by identity number and month and shared by all files, because each file holds just one
  // kind and the four amounts have to come together.
  const entries = new Map<string, AssessedEntry>()
  const blockers = files.flatMap((file) => readFile(file, entries, new Set(excludedIds), context))
  const people: AssessmentPersonMonth[] = []
  for (const entry of entries.values()) {
    const { values, blocker } = judge(entry, employment, context.largeMedicalMonthlyRate)
    // Both can be present: temporary staff get a blocker and still keep their values for the
    // comparison.
    if (blocker) blockers.push(blocker)
    if (values) people.push({ idCard: entry.idCard, name: entry.name, month: entry.month, values })
  }
  if (!people.length) blockers.push(NO_COMPLETE_PERSON)
  // This mode makes no recognition results. The empty lists also make the review workbook leave
  // out its sheets on files and persons.
  return { people, blockers: distinct(blockers), files: [], persons: [], missingKinds: [] }
}

function readFile(
  file: InspectedAssessmentFile,
  entries: Map<string, AssessedEntry>,
  excludedIds: ReadonlySet<string>,
  context: AssessmentContext,
): string[] {
  const { kind, medicalMode } = file
  // Without a kind the amounts could not be assigned, so none of the file's rows are read.
  if (!kind) return ['手动兼容模式缺少险种']
  return visitAssessmentRows(file, `${kind} 所选文件没有可识别的核定表头`, (row) => {
    const idCard = idCardOfRow(row)
    // Exclusion comes before the unit, month and amount are read, so that a faulty row of an
    // excluded person does no harm.
    if (excludedIds.has(idCard)) return
    assertRowOfUnit(row, context)
    const [month, amount, name] = [monthOfRow(row), amountOfRow(row), cellText(row, 'name')]
    const key = `${idCard} ${month}`
    const entry = entries.get(key) ?? { idCard, name, month, amounts: {} }
    entries.set(key, entry)
    if (!isSameName(name, entry.name)) throw new Error('同证件姓名冲突')
    if (kind === 'medical') {
      // The mode belongs to the whole file. If one medical file says included and another separate
      // for the same person and month, the second one throws.
      if (!medicalMode || (entry.medicalMode ?? medicalMode) !== medicalMode)
        throw new Error('医疗5元含义未明确或冲突')
      entry.medicalMode = medicalMode
    }
    storeAmount(entry, kind, amount)
  })
}

function judge(
  entry: AssessedEntry,
  employment: InsuranceAssessmentRequest['employment'],
  rate: number,
): { values?: AssessedValues; blocker?: string } {
  const { name, month, amounts, medicalMode } = entry
  // Both pension kinds in one month contradict each other, so no values are returned and the
  // person is left out of the people.
  if (amounts['pension-established'] !== undefined && amounts['pension-employee'] !== undefined)
    return { blocker: `${name} ${month} 同时命中两类养老，需排除冲突来源` }

  const medical = medicalAmount(entry, rate)
  const values = assessedValues(entry, employment, medical)
  // This returns before the test for the four required kinds, which does not apply to temporary
  // staff.
  if (employment === 'temporary')
    return { values, blocker: `${name} 临时人员只生成核对资料，适用险种未经确认不得写正式工资` }

  const required = [pensionKindOf(employment), 'annuity', 'medical', 'unemployment'] as const
  if (required.some((kind) => amounts[kind] === undefined))
    return { blocker: `${name} ${month} 缺少适用四项个人金额` }
  // The basic medical amount is known to exist by now, so undefined can only mean that the
  // separate large medical amount differs from the configured rate.
  if (medical === undefined) return { blocker: `${name} 大病单列金额与单位配置不一致` }
  if (medicalMode !== 'separate' && amounts['major-medical'] !== undefined)
    return { blocker: `${name} 大病另有记录但未选择单列，需核查` }
  return { values }
}

/**
 * With medical 80 and a rate of 5, included gives 80 and excluded gives 85. Separate gives 85 if
 * the major-medical amount is exactly 5, and undefined if it is 7 or absent.
 */
function medicalAmount({ amounts, medicalMode }: AssessedEntry, rate: number) {
  if (amounts.medical === undefined || medicalMode === 'included') return amounts.medical
  if (medicalMode === 'separate' && amounts['major-medical'] !== rate) return undefined
  return roundCentsHalfAway(amounts.medical + rate)
}
