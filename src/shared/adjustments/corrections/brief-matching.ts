/** Who the people of a brief are: the user's choice first, then the personnel code, then the name. */

import { normalizeIdCardKey, normalizeNameKey } from '../../identity.ts'
import { withoutBlanks } from '../../text.ts'
import type { SalaryBriefRecord } from './brief-sheet.ts'
import type { NamedPerson, StoredRow } from './changes.ts'

export interface ActivePerson extends NamedPerson {
  row: StoredRow
}

export interface PersonnelIndex {
  rows: Map<string, StoredRow>
  codes: Map<string, string>
  /** The identity number under each code. */
  holders: Map<string, string>
  /**
   * A code is added again for each further row whose person differs from the first holder, so it
   * can stand here more than once.
   */
  duplicatedCodes: string[]
}

export interface SalaryBriefMatch {
  record: SalaryBriefRecord
  person: ActivePerson
  via: 'assigned' | 'code' | 'name'
}

/**
 * `reason` is what tells this apart from a match when matchSalaryBriefPeople files an outcome.
 */
export interface SalaryBriefUnmatchedRow {
  record: SalaryBriefRecord
  reason: string
  candidates?: ActivePerson[]
}

const REFUSALS = {
  assigned: { absent: '指定的人不在在职工资里', claimed: '指定的人已被简表里另一行占用' },
  code: {
    absent: '人事信息里这个人员编号对应的人不在在职工资里（可能已调出或退休）',
    claimed: '人员编号对应的人已被简表里另一行占用',
  },
}

/**
 * A person listed twice keeps the last row and the last code, whereas a code keeps its first
 * holder. Rows without a code still enter `rows`.
 */
export function indexPersonnel(rows: readonly StoredRow[]): PersonnelIndex {
  const index: PersonnelIndex = {
    rows: new Map(),
    codes: new Map(),
    holders: new Map(),
    duplicatedCodes: [],
  }
  for (const row of rows) {
    const idCard = normalizeIdCardKey(row.身份证号码)
    const code = withoutBlanks(row.人员编号)
    if (idCard) index.rows.set(idCard, row)
    if (!idCard || !code) continue
    index.codes.set(idCard, code)
    // The same person under the same code twice is no duplicate. If A and then B hold code 7, the
    // holder stays A and 7 is listed as duplicated.
    if (!index.holders.has(code)) index.holders.set(code, idCard)
    else if (index.holders.get(code) !== idCard) index.duplicatedCodes.push(code)
  }
  return index
}

/**
 * Works in two rounds: assignments and codes first, then names among the people still free. Every
 * record ends up in either `matches` or `unmatched`, and people nobody took are returned as
 * `localOnly`.
 */
export function matchSalaryBriefPeople(
  records: readonly SalaryBriefRecord[],
  people: ReadonlyMap<string, ActivePerson>,
  personnel: PersonnelIndex,
  assignments: ReadonlyMap<string, string>,
) {
  // Holds the very objects of `people`, so membership goes by object. Taking a person removes
  // them, which keeps two rows from getting the same one.
  const unclaimed = new Set(people.values())
  const matches: SalaryBriefMatch[] = []
  const unmatched: SalaryBriefUnmatchedRow[] = []
  const take = (outcome: SalaryBriefMatch | SalaryBriefUnmatchedRow) => {
    if ('reason' in outcome) return unmatched.push(outcome)
    unclaimed.delete(outcome.person)
    matches.push(outcome)
  }

  const waiting: SalaryBriefRecord[] = []
  for (const record of records) {
    const assigned = assignments.get(record.personCode)
    const idCard = assigned ?? personnel.holders.get(record.personCode)
    const person = people.get(idCard ?? '')
    const via = assigned ? 'assigned' : 'code'
    // Must come before the other branches, since the index still names a first holder for a
    // duplicated code and would match that person. An assignment settles the doubt and skips this.
    if (!assigned && personnel.duplicatedCodes.includes(record.personCode)) {
      const candidates = [...people.values()].filter(
        (it) => personnel.codes.get(it.idCard) === record.personCode,
      )
      take({ record, reason: '人事信息中人员编号重复，请先更正或明确指定对应人员', candidates })
    } else if (!idCard) waiting.push(record)
    else if (person && unclaimed.has(person)) take({ record, person, via })
    else take({ record, reason: REFUSALS[via][person ? 'claimed' : 'absent'] })
  }

  // Grouped only after the first round, so that people already taken are no longer namesakes. The
  // groups do not shrink in the loop below, and need not: a sole namesake wanted by several rows
  // is refused there, and several namesakes are refused in matchByName.
  const byName = Map.groupBy(unclaimed, ({ name }) => normalizeNameKey(name))
  const rowsOfName = Map.groupBy(waiting, ({ name }) => normalizeNameKey(name))
  for (const record of waiting) {
    const nameKey = normalizeNameKey(record.name)
    const namesakes = byName.get(nameKey) ?? []
    const rowCount = rowsOfName.get(nameKey)?.length ?? 0
    if (rowCount > 1 && namesakes.length === 1)
      take({
        record,
        reason: `简表里有 ${rowCount} 行叫这个名字，请指定哪一行是在职工资里的 ${record.name}`,
        candidates: namesakes,
      })
    else take(matchByName(record, namesakes, personnel))
  }

  const localOnly = [...unclaimed]
  // Runs after both rounds so that only free people are suggested. Candidates set earlier are
  // kept, even an empty list.
  for (const row of unmatched) row.candidates ??= suggest(row.record.name, localOnly)
  // The two rounds append separately, so sorting restores the order of the brief.
  for (const list of [matches, unmatched])
    list.sort((a, b) => a.record.rowNumber - b.record.rowNumber)
  return { matches, unmatched, localOnly }
}

function matchByName(
  record: SalaryBriefRecord,
  namesakes: ActivePerson[],
  { codes }: PersonnelIndex,
): SalaryBriefMatch | SalaryBriefUnmatchedRow {
  const [person] = namesakes
  if (!person) return { record, reason: '在职工资里找不到这个姓名，请指定对应的人' }
  if (namesakes.length > 1)
    return { record, reason: `在职工资里有 ${namesakes.length} 个同名的人，请指定是哪一个` }
  const code = codes.get(person.idCard)
  // A person without a recorded code is accepted on the name alone. A different recorded code
  // outweighs the equal name and is left to the user, with that person as the candidate.
  if (!code || code === record.personCode) return { record, person, via: 'name' }
  const reason = `姓名对上了 ${person.name}，但人事信息里此人的人员编号是 ${code}，与简表 ${record.personCode} 不一致`
  return { record, reason, candidates: namesakes }
}

function suggest(name: string, people: readonly ActivePerson[]): ActivePerson[] {
  const nameKey = normalizeNameKey(name)
  const keyOf = (person: ActivePerson) => normalizeNameKey(person.name)
  // Equal names come before near ones; the two filters cannot both pick a person, as the second
  // needs a difference.
  return [
    ...people.filter((person) => keyOf(person) === nameKey),
    ...people.filter((person) => isOneCharacterApart(keyOf(person), nameKey)),
  ]
}

function isOneCharacterApart(a: string, b: string): boolean {
  // Spreading splits by code point, so a rare character made of two UTF-16 units counts once. 王小明
  // and 王晓明 are one apart, 王明 and 王小明 are not. Single-character names are left out, as any two
  // would be near.
  const [first, second] = [[...a], [...b]]
  return (
    first.length > 1 &&
    first.length === second.length &&
    first.filter((sign, at) => sign !== second[at]).length === 1
  )
}
