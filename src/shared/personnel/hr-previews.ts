/** Compares each source worksheet with 人事信息. An empty source value never clears anything. */

import { normalizeCodeKey, normalizeIdCardKey } from '../identity.ts'
import { distinct } from '../lists.ts'
import { parseNumberLoose } from '../money.ts'
import { dateForm, ethnicityForm, plainForm } from './comparison.ts'
import {
  formatPostGrade,
  formatSalaryGrade,
  postGradesEquivalent,
  salaryGradesEquivalent,
} from './grades.ts'
import type { HrSyncChange, HrSyncDiff, HrSyncPreview, TownshipSyncPreview } from './hr-sync.ts'
import { cellText, type FieldRow, type FieldTable, rowsByIdCard } from './table.ts'

/** Values under the master's field names. */
type Facts = Record<string, string>
type Agreement = (a: string, b: string) => boolean
type Agreements = ReadonlyMap<string, Agreement>

interface SourcePerson {
  idCard: string
  name: string
  sourceRecordId: number
  facts: Facts
}

export const MASTER_ID_FIELD = '身份证号码'

const POST_LEVEL_FIELDS = ['级别', '执行基本工资对应岗位', '事业人员岗位工资级别', '岗位工资级别']
const SALARY_GRADE_FIELDS = ['薪级', '工资薪级', '薪级级别']
const UNCOMPARED_DETAIL_FIELDS = [MASTER_ID_FIELD, '序号', '备注']
/**
 * Leads from the master's field to the township worksheet's: 参加工作时间 is filled from 工作时间.
 */
const TOWNSHIP_FIELDS: Facts = {
  参加工作时间: '工作时间',
  工龄: '工龄',
  乡镇工作年限: '乡镇工作年限',
}

/**
 * Fields without an entry here are compared in their plain form.
 */
const SALARY_AGREEMENTS: Agreements = new Map([
  ['职级', postGradesEquivalent],
  ['薪级', salaryGradesEquivalent],
])
const DETAIL_AGREEMENTS: Agreements = new Map([
  ['民族', agreesIn(ethnicityForm)],
  ['出生日期', agreesIn(dateForm)],
])

/**
 * Derives post and grade from amounts: 岗位工资 leads to a row of posts and 薪级工资 to one of grades. A
 * person's rows are merged into one set of facts before the comparison.
 */
export function compareSalaryWithMaster(
  salaries: FieldTable,
  master: FieldTable,
  lookups: { posts: FieldTable; grades: FieldTable },
): HrSyncPreview {
  const posts = rowsByAmount(lookups.posts, '金额')
  const grades = rowsByAmount(lookups.grades, '薪级工资')
  const rows = salaries.rows.filter((row) => !isExcludedSalaryBatchRow(row))
  const identified = withIdCards(rows, '证件号码')
  const people = new Map<string, SourcePerson>()
  let missingLookupRows = 0

  for (const { row, idCard } of identified) {
    const post = posts.get(parseNumberLoose(row.岗位工资))
    const grade = grades.get(parseNumberLoose(row.薪级工资))
    const facts = deriveHrFieldsFromSalaryRow(row, post, grade)
    // Not one fact was found, not even the unit; the row is counted and adds nothing to the
    // person.
    if (!Object.values(facts).some(Boolean)) {
      missingLookupRows++
      continue
    }
    const earlier = people.get(idCard)
    // A later row wins, but its gaps are filled from earlier ones: a row that yields only 薪级 keeps
    // the 职级 found before. The record id is not merged and stays that of the last row used.
    for (const field in facts) facts[field] ||= earlier?.facts[field] ?? ''
    const name = cellText(row, '姓名') || (earlier?.name ?? '')
    people.set(idCard, { idCard, name, sourceRecordId: row.id, facts })
  }
  // sourceRows includes the rows of the excluded batch, whereas missingIdCardRows is counted
  // without them.
  return {
    ...comparePeople([...people.values()], master, SALARY_AGREEMENTS),
    sourceRows: salaries.rows.length,
    missingIdCardRows: rows.length - identified.length,
    missingLookupRows,
  }
}

/**
 * Each detail row with an identity number is compared by itself; two rows of one person are not
 * merged as salary rows are.
 */
export function compareTeacherDetailWithMaster(
  details: FieldTable,
  master: FieldTable,
  education?: FieldTable,
): HrSyncPreview {
  const comparedFields = listTeacherDetailComparedFields(details, master)
  const highest = rowsByIdCard(
    education?.rows.filter(
      (row) => cellText(row, '学历类别').includes('最高') && cellText(row, '学历'),
    ) ?? [],
    '教职工身份证号',
  )
  const people = withIdCards(details.rows, MASTER_ID_FIELD).map(({ row, idCard }) => {
    const facts = Object.fromEntries(comparedFields.map((field) => [field, cellText(row, field)]))
    // The test is for the empty text alone: undefined means that the master lacks the field, and
    // filling it would propose a change to a field that is not there.
    if (facts.出生日期 === '') facts.出生日期 = birthDateFromIdCard(idCard)
    if (facts.最高学历 === '') facts.最高学历 = cellText(highest.get(idCard), '学历')
    return { idCard, name: cellText(row, '姓名'), sourceRecordId: row.id, facts }
  })
  return {
    ...comparePeople(people, master, DETAIL_AGREEMENTS),
    sourceRows: details.rows.length,
    comparedFields,
    missingIdCardRows: details.rows.length - people.length,
  }
}

/** Never adds a person. */
export function compareTownshipWithMaster(
  township: FieldTable,
  master: FieldTable,
): TownshipSyncPreview {
  const masters = rowsByIdCard(master.rows, MASTER_ID_FIELD)
  const identified = withIdCards(township.rows, '身份证号')
  // Only people whom the master has go on to the comparison; the others are just counted in
  // missingMasterRows.
  const matched = identified.filter(({ idCard }) => masters.has(idCard))
  const diffs = matched.flatMap(({ row, idCard }): HrSyncDiff[] => {
    const own = masters.get(idCard)
    const facts = Object.entries(TOWNSHIP_FIELDS).map(([field, source]) => [
      field,
      cellText(row, source),
    ])
    const changes = changesOf(Object.fromEntries(facts), own).map((change) => ({
      ...change,
      sourceFieldName: TOWNSHIP_FIELDS[change.fieldName],
    }))
    const name = cellText(row, '姓名') || cellText(own, '姓名')
    return changes.length
      ? [{ idCard, name, townshipRecordId: row.id, masterRecordId: own?.id, changes }]
      : []
  })
  return {
    sourceRows: township.rows.length,
    matchedRows: matched.length,
    missingMasterRows: identified.length - matched.length,
    updatableRows: diffs.length,
    diffs,
  }
}

/**
 * Shared by the salary and the detail comparison. A person without a master row becomes an insert,
 * and one without changes is dropped.
 */
function comparePeople(
  people: readonly SourcePerson[],
  master: FieldTable,
  agreements: Agreements,
) {
  const masters = rowsByIdCard(master.rows, MASTER_ID_FIELD)
  const diffs = people.flatMap(({ facts, ...person }): HrSyncDiff[] => {
    const own = masters.get(person.idCard)
    const changes = changesOf(facts, own, agreements)
    if (!changes.length) return []
    return [
      own
        ? { ...person, masterRecordId: own.id, action: 'update', changes }
        : { ...person, action: 'insert', changes },
    ]
  })
  const insertRows = diffs.filter(({ action }) => action === 'insert').length
  return {
    masterRows: master.rows.length,
    updatableRows: diffs.length,
    insertRows,
    updateRows: diffs.length - insertRows,
    diffs,
  }
}

/**
 * The facts must stand under the master's field names, as the current value is read under the same
 * name.
 */
function changesOf(
  facts: Facts,
  own: FieldRow | undefined,
  agreements?: Agreements,
): HrSyncChange[] {
  return Object.entries(facts)
    .map(([fieldName, nextValue]) => ({
      fieldName,
      currentValue: cellText(own, fieldName),
      nextValue,
    }))
    .filter(({ fieldName, currentValue, nextValue }) => {
      if (!nextValue || nextValue === currentValue) return false
      const agrees = agreements?.get(fieldName) ?? agreesIn(plainForm)
      // An empty master cell is filled without asking the agreement. Otherwise a master value of
      // 八级 stays although the source says 管理八级, because postGradesEquivalent lets a bare level
      // agree with every kind.
      return !currentValue || !agrees(currentValue, nextValue)
    })
}

/** The second batch holds allowances, from which no post can be read. */
function isExcludedSalaryBatchRow(row: FieldRow): boolean {
  // 工资批次 is read only when the code cell is empty, and both sides are normalised alike before they
  // are compared.
  return normalizeCodeKey(cellText(row, '工资批次编码') || row.工资批次) === normalizeCodeKey('002')
}

/**
 * The unit comes from the salary row itself; the other facts are empty when no lookup row matched
 * the amount, and so change nothing.
 */
function deriveHrFieldsFromSalaryRow(row: FieldRow, post?: FieldRow, grade?: FieldRow): Facts {
  return {
    单位名称: cellText(row, '单位名称'),
    职称: cellText(post, '职称'),
    职级: formatPostGrade(firstCell(post, POST_LEVEL_FIELDS)),
    薪级: formatSalaryGrade(firstCell(grade, SALARY_GRADE_FIELDS)),
  }
}

/**
 * The two added fields are compared even if the detail worksheet lacks them, because they can be
 * filled from the identity number and the education rows.
 */
function listTeacherDetailComparedFields(details: FieldTable, master: FieldTable): string[] {
  return distinct([...details.fields, '出生日期', '最高学历']).filter(
    (field) => master.fields.includes(field) && !UNCOMPARED_DETAIL_FIELDS.includes(field),
  )
}

function birthDateFromIdCard(idCard: string): string {
  // Fifteen digits carry a two-digit year: 901205 after the first six gives 19901205, which
  // dateForm reads as 1990-12-05. Eighteen characters hold the full date, and the last one may be
  // a letter; other lengths give nothing.
  if (/^\d{15}$/.test(idCard)) return `19${idCard.slice(6, 12)}`
  return /^.{6}(\d{8}).{4}$/.exec(idCard)?.[1] ?? ''
}

function withIdCards(rows: readonly FieldRow[], field: string) {
  return rows
    .map((row) => ({ row, idCard: normalizeIdCardKey(row[field]) }))
    .filter(({ idCard }) => idCard)
}

/**
 * Rows without a positive amount are left out, so an amount of 0 leads to no row. Where two rows
 * share an amount, the later one counts.
 */
function rowsByAmount({ rows }: FieldTable, field: string) {
  return new Map(
    rows
      .map((row) => [parseNumberLoose(row[field]), row] as const)
      .filter(([amount]) => amount > 0),
  )
}

function firstCell(row: FieldRow | undefined, fields: readonly string[]) {
  // Only null and undefined are passed over; an empty text ends the search.
  return fields.map((field) => row?.[field]).find((cell) => cell !== null && cell !== undefined)
}

function agreesIn(form: (text: string) => string): Agreement {
  return (a, b) => form(a) === form(b)
}
