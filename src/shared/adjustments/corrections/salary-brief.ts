/*
 * Compares the amounts of a salary brief with the local salary rows of the same people and lists
 * the differences, without storing anything. The people are read from the salary rows, matched
 * with the brief's records by way of the personnel index, and each match is then compared field by
 * field and checked for a personnel code that can be saved. The steps share one `warnings` list,
 * so the warnings stand in the order in which the steps run.
 */
import type { MonthlyPayrollSettings } from '../../app/settings.ts'
import { parseNumberLoose, roundCents } from '../../money.ts'
import type { Period } from '../../periods.ts'
import { withoutBlanks } from '../../text.ts'
import {
  type ActivePerson,
  indexPersonnel,
  matchSalaryBriefPeople,
  type PersonnelIndex,
  type SalaryBriefMatch,
} from './brief-matching.ts'
import type { SalaryBrief } from './brief-sheet.ts'
import {
  type Change,
  flagOf,
  groupFirstBatch,
  type NamedPerson,
  type StoredRow,
  withKey,
} from './changes.ts'

type Mode = MonthlyPayrollSettings['dataSourceMode']

export const SALARY_BRIEF_FLAG_TEXTS = { normal: '', decrease: '简表低于本地', zeroing: '简表为 0' }

export interface SalaryBriefRequest {
  filePath: string
  /** The identity number that the user chose for a personnel code. */
  assignments?: Record<string, string>
}

export interface SalaryBriefChange extends Change, NamedPerson {
  personCode: string
  field: string
  localValue: number
  briefValue: number
}

export interface SalaryBriefPreview {
  filePath: string
  fileName: string
  title: string
  cutoff: string
  mode: Mode
  briefCount: number
  matchedCount: number
  /**
   * Already included in `matchedCount`.
   */
  matchedByName: number
  codesToSave: number
  changes: SalaryBriefChange[]
  unmatched: {
    personCode: string
    name: string
    rank: string
    reason: string
    candidates: NamedPerson[]
  }[]
  localOnly: NamedPerson[]
  warnings: string[]
}

export interface SalaryBriefApplyResult {
  /** 0 when nothing was written. */
  batchId: number
  mode: Mode
  updatedRows: number
  updatedFields: number
  exportPath?: string
  messages: string[]
}

interface LocalData {
  salaryRows: readonly StoredRow[]
  personnelRows: readonly StoredRow[]
  period: Period
  mode: Mode
}

export function buildSalaryBriefComparison(
  brief: SalaryBrief,
  assignments: ReadonlyMap<string, string>,
  { salaryRows, personnelRows, period, mode }: LocalData,
) {
  // A copy, because the steps below add to the list and the brief's own warnings must stay as they
  // were.
  const warnings = [...brief.warnings]
  const people = readActivePeople(salaryRows, warnings)
  const personnel = indexPersonnel(personnelRows)
  for (const code of personnel.duplicatedCodes)
    warnings.push(`人事信息里人员编号 ${code} 同时记在两个人名下，请先更正`)
  const { matches, unmatched, localOnly } = matchSalaryBriefPeople(
    brief.records,
    people,
    personnel,
    assignments,
  )
  // Must run before the preview is handed out, as it still adds to `warnings` and gives the count
  // for `codesToSave`.
  const newCodes = listNewCodes(matches, personnel, warnings)

  const preview: Omit<SalaryBriefPreview, 'filePath' | 'fileName'> = {
    title: brief.title,
    cutoff: brief.cutoff,
    mode,
    briefCount: brief.records.length,
    matchedCount: matches.length,
    matchedByName: matches.filter(({ via }) => via === 'name').length,
    codesToSave: newCodes.length,
    changes: matches.flatMap((match) =>
      diffSalaryBriefAmounts(match).map((change) =>
        withKey(change, period, mode, match.person.row.id),
      ),
    ),
    unmatched: unmatched.map(({ record: { personCode, name, rank }, reason, candidates = [] }) => ({
      personCode,
      name,
      rank,
      reason,
      candidates: candidates.map(withoutRow),
    })),
    localOnly: localOnly.map(withoutRow),
    warnings,
  }
  // The preview names people by identity number and name only; `people` and `newCodes` still hold
  // the stored rows.
  return { preview, people, newCodes }
}

function readActivePeople(salaryRows: readonly StoredRow[], warnings: string[]) {
  const people = new Map<string, ActivePerson>()
  for (const [idCard, rows] of groupFirstBatch(salaryRows)) {
    const name = withoutBlanks(rows[0].姓名)
    // With two rows it would be unclear which one the brief's amounts belong to, so such a person
    // gets a warning and never reaches the matching.
    if (rows.length === 1) people.set(idCard, { idCard, name, row: rows[0] })
    else
      warnings.push(
        `在职工资里 ${name || idCard} 的 001 批次有 ${rows.length} 行，未参加比对，请先清理`,
      )
  }
  return people
}

function diffSalaryBriefAmounts({ record, person }: SalaryBriefMatch): SalaryBriefChange[] {
  const { idCard, name, row } = person
  // Only fields that the brief's record carries are compared, so other columns of the local row
  // never show up as changes.
  return Object.entries(record.amounts).flatMap(([field, amount]) => {
    // Both sides are rounded before the strict comparison, so that a floating-point remainder
    // doesn't count as a change.
    const localValue = roundCents(parseNumberLoose(row[field]))
    const briefValue = roundCents(amount)
    if (localValue === briefValue) return []
    // A person can differ in several fields, so the identity number alone would not tell the
    // changes apart.
    const key = `${idCard}|${field}`
    return {
      key,
      idCard,
      personCode: record.personCode,
      name,
      field,
      localValue,
      briefValue,
      flag: flagOf(localValue, briefValue),
    }
  })
}

/** Next year's brief then finds these people by their code. A code is never replaced. */
function listNewCodes(
  matches: readonly SalaryBriefMatch[],
  personnel: PersonnelIndex,
  warnings: string[],
) {
  // Each code goes with the personnel row that is to receive it.
  const newCodes: { row: StoredRow; personCode: string }[] = []
  const unrecorded: string[] = []
  for (const {
    record: { personCode },
    person: { idCard, name },
  } of matches) {
    const known = personnel.codes.get(idCard)
    const row = personnel.rows.get(idCard)
    // The order of the cases matters. If the brief says 1001 and the person already has 1001,
    // nothing is left to do; if the person has 1002, that code stays and a warning is given; if
    // the person has none but 1001 is held by someone else, it is not given out twice. Only then
    // does it matter whether there is a personnel row to write to.
    if (known === personCode) continue
    if (known)
      warnings.push(
        `${name} 的人事信息已记人员编号 ${known}，与简表 ${personCode} 不一致，未改动，请核实后在人事信息里更正`,
      )
    else if (personnel.holders.has(personCode))
      warnings.push(
        `人员编号 ${personCode} 已记在人事信息的另一人名下，未写给 ${name}，请核实后在人事信息里更正`,
      )
    else if (row) newCodes.push({ row, personCode })
    else unrecorded.push(name)
  }
  // One warning names all these people together, unlike the conflicts above, which need a decision
  // for each person.
  if (unrecorded.length)
    warnings.push(
      `${unrecorded.join('、')} 在人事信息里没有记录，人员编号无法保存，明年仍需按姓名对人`,
    )
  return newCodes
}

/**
 * Keeps the stored row, with all its columns, out of the preview.
 */
function withoutRow({ idCard, name }: ActivePerson): NamedPerson {
  return { idCard, name }
}
