/** The automatic mode: what a file holds is told by its rows, who somebody is by the rosters. */

import { isSameName, normalizeIdCardKey } from '../../identity.ts'
import { distinct } from '../../lists.ts'
import { messageOf } from '../../text.ts'
import { checkAssessedPerson } from './person-check.ts'
import {
  type AssessedEntry,
  type AssessmentSourceRow,
  amountOfRow,
  assertRowOfUnit,
  cellText,
  findingOf,
  type InspectedAssessmentFile,
  idCardOfRow,
  monthOfRow,
  NO_COMPLETE_PERSON,
  optionalCellText,
  storeAmount,
  visitAssessmentRows,
} from './source-rows.ts'
import { detectInsuranceKindsFromText, detectMedicalInclusionMode } from './texts.ts'
import type {
  AssessmentContext,
  AssessmentFileRecognition,
  AssessmentIdentification,
  InsuranceAssessmentRequest,
  InsuranceKind,
} from './types.ts'

/**
 * An entry collects everything found for one identity number and month. Its issues come from
 * single rows and are later merged with those of the person check.
 */
interface Entry extends AssessedEntry {
  issues: string[]
  excluded: boolean
}

export function identifyAssessmentAmountsAuto(
  request: InsuranceAssessmentRequest,
  inspected: readonly InspectedAssessmentFile[],
  context: AssessmentContext,
): AssessmentIdentification {
  // Shared by all files, so that amounts of one person and month meet in one entry even when each
  // kind comes in a file of its own.
  const entries = new Map<string, Entry>()
  const excludedIds = new Set(request.excludedIds)
  const files = inspected.map((file) => readFile(file, entries, excludedIds, context))
  // The check looks at a person's entries of all months, so it can only start once every file has
  // been read.
  const { people, persons } = checkEntries([...entries.values()], context)

  const blockers = [
    ...files.flatMap(({ path, issues }) => issues.map((issue) => `${path}: ${issue}`)),
    ...persons.flatMap((check) => check.issues.map((issue) => findingOf(check, issue))),
    ...(people.length ? [] : [NO_COMPLETE_PERSON]),
  ]
  // A kind is listed here only if no file holds it at all. If somebody lacks annuity but another
  // row in some file is annuity, the gap stays in that person's own check.
  const missingKinds = distinct(persons.flatMap((check) => check.missingKinds)).filter(
    (kind) => !files.some(({ kinds }) => kinds.includes(kind)),
  )
  return { people, blockers: distinct(blockers), files, persons, missingKinds }
}

function readFile(
  file: InspectedAssessmentFile,
  entries: Map<string, Entry>,
  excludedIds: ReadonlySet<string>,
  context: AssessmentContext,
): AssessmentFileRecognition {
  const kinds = new Set<InsuranceKind>()
  const issues = visitAssessmentRows(file, '没有可识别的核定表头', (row) => {
    // These reads stand before the try: an error here leaves the callback, as there is no entry
    // yet that could keep it.
    const [idCard, name, month] = [idCardOfRow(row), cellText(row, 'name'), monthOfRow(row)]
    const excluded = excludedIds.has(idCard)
    const key = `${idCard} ${month}`
    // The first row of an identity number and month sets the name that later rows are compared
    // with.
    const entry = entries.get(key) ?? { idCard, name, month, amounts: {}, issues: [], excluded }
    entries.set(key, entry)

    const itemText = `${optionalCellText(row, 'item')} ${optionalCellText(row, 'category')}`
    const rowKinds = detectInsuranceKindsFromText(itemText)
    // Kinds are noted even for excluded people and for rows that turn out ambiguous, since they
    // describe the file and not the person.
    for (const kind of rowKinds) kinds.add(kind)
    // An excluded person keeps an entry without amounts, which is enough to be listed as excluded.
    if (excluded) return
    try {
      // The name, unit and kind are checked before anything is stored. Only the medical mode comes
      // after the amount, and its failure still leaves an issue that keeps the entry out of the
      // people.
      if (!isSameName(name, entry.name)) throw new Error('同证件姓名缺失或冲突')
      assertRowOfUnit(row, context)
      if (rowKinds.length !== 1)
        throw new Error('征收项目/征收品目险种不明确或冲突，不能按文件名猜测')
      storeAmount(entry, rowKinds[0], amountOfRow(row))
      if (rowKinds[0] === 'medical') storeMedicalMode(entry, row, itemText)
    } catch (error) {
      // The error stays with the entry and reading goes on, so one bad row does not hide the
      // findings of the next ones.
      entry.issues.push(messageOf(error))
    }
  })
  return { path: file.path, kinds: [...kinds], issues }
}

function storeMedicalMode(entry: Entry, row: AssessmentSourceRow, itemText: string) {
  const mode = detectMedicalInclusionMode(optionalCellText(row, 'medicalInclusion'), itemText)
  if (!mode) throw new Error('医疗大额部分是否包含待核查，须有明确来源证据')
  // The first medical row sets the mode, and later rows of the same entry have to agree with it.
  if ((entry.medicalMode ?? mode) !== mode) throw new Error('医疗包含方式冲突')
  entry.medicalMode = mode
}

function checkEntries(entries: readonly Entry[], context: AssessmentContext) {
  // The rosters are grouped by the normalized identity number but looked up with the number of the
  // entry, so both must have the same form.
  const [regular, temporary] = [byIdCard(context.regularPeople), byIdCard(context.temporaryPeople)]
  const months = byIdCard(entries)
  const result: Pick<AssessmentIdentification, 'people' | 'persons'> = { people: [], persons: [] }
  for (const entry of entries) {
    const { idCard, name, month, excluded } = entry
    const person = { idCard, name, month }
    if (excluded) {
      // Excluded people are not checked. They are listed as unresolved with no issues or missing
      // kinds, and so cause no blocker.
      const unchecked = { employment: 'unresolved' as const, missingKinds: [], issues: [] }
      result.persons.push({ ...person, ...unchecked, excluded })
      continue
    }
    const evidence = {
      regular: regular.get(idCard) ?? [],
      temporary: temporary.get(idCard) ?? [],
      months: months.get(idCard) ?? [],
    }
    const { values, employment, ...found } = checkAssessedPerson(entry, evidence, context)
    const issues = distinct([...entry.issues, ...found.issues])
    // The merged issues come after the spread of found, which has an issues list of its own that
    // would otherwise win.
    result.persons.push({ ...person, employment, ...found, issues, excluded })
    // A single issue keeps the month out of the people, though it stays visible in persons.
    if (!issues.length) result.people.push({ ...person, employment, values })
  }
  return result
}

function byIdCard<Person extends { idCard: string }>(people: readonly Person[]) {
  return Map.groupBy(people, ({ idCard }) => normalizeIdCardKey(idCard))
}
