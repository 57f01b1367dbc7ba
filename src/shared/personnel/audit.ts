/** Every difference between 人事信息 and what the source worksheets say of the people in service. */

import { normalizeIdCardKey } from '../identity.ts'
import {
  AUDIT_INACTIVE_SOURCE_WORKSHEETS,
  type AuditFieldRule,
  auditValuesEqual,
  CONSISTENCY_AUDIT_SOURCES,
  ID_CARD_FIELD_ALIASES,
  isActiveStatusText,
  isInactiveStatusText,
  PERSONNEL_STATUS_FIELD_ALIASES,
} from './audit-rules.ts'
import {
  cellText,
  type FieldRow,
  type FieldTable,
  firstField,
  PERSONNEL_MASTER_WORKSHEET,
} from './table.ts'

export interface AuditCellRef {
  worksheetName: string
  fieldName: string
  recordId?: number
  value: string
  updatedAt?: string
}

export interface ConsistencyAuditIssue {
  key: string
  idCard: string
  name: string
  fieldKey: string
  fieldLabel: string
  /** Absent for a person whom 人事信息 lacks; that is the error, a difference the warning. */
  master?: AuditCellRef
  source: AuditCellRef
  severity: 'warning' | 'error'
}

export interface ConsistencyAuditResult {
  masterWorksheetName: string
  /**
   * People of the master who are active and not inactive, whether or not a source worksheet names
   * them.
   */
  checkedPeople: number
  comparedCells: number
  issueCount: number
  missingMasterRows: number
  generatedAt: string
  rules: { fieldKey: string; fieldLabel: string; comparedCount: number; issueCount: number }[]
  issues: ConsistencyAuditIssue[]
}

export type AuditDirection = 'source-to-master' | 'master-to-source'

export interface ConsistencyAuditApplyResult {
  updatedRows: number
  skippedRows: number
  messages: string[]
}

export const AUDIT_DIRECTION_LABELS: Record<AuditDirection, string> = {
  'source-to-master': '来源值更新人事信息',
  'master-to-source': '人事信息回写来源表',
}

/**
 * May answer undefined: a source worksheet that is absent counts as empty, and only the master is
 * required.
 */
type ReadTable = (worksheetName: string) => FieldTable | undefined
type Topic = Pick<AuditFieldRule, 'key' | 'label'>

interface AuditedRow {
  table: FieldTable
  row: FieldRow
  idCard: string
  status: string
}

const MISSING_MASTER_ISSUE: Topic = { key: 'missingMaster', label: '人事信息缺失' }

/**
 * Reads the master first, sorts people into active and inactive across the worksheets, then checks
 * each source row of an active person against the master row with the same identity number.
 */
export function auditConsistency(read: ReadTable, generatedAt: string): ConsistencyAuditResult {
  const masterRows = peopleOf(readMaster(read))
  // When the master holds an identity number twice, the later row is the one compared.
  const masters = new Map(masterRows.map((person) => [person.idCard, person]))
  const sources = new Map(
    Object.keys(CONSISTENCY_AUDIT_SOURCES).map((name) => [name, peopleOf(read(name))]),
  )
  // Being on 在职工资 is enough to count as active whatever the master's status says, unless the
  // person is in the inactive set too.
  const active = idCardsOf(
    masterRows.filter(({ status }) => isActiveStatusText(status)),
    sources.get('在职工资') ?? [],
  )
  const inactive = idCardsOf(
    masterRows.filter(({ status }) => isInactiveStatusText(status)),
    ...AUDIT_INACTIVE_SOURCE_WORKSHEETS.map((name) => peopleOf(read(name))),
  )
  // Inactive wins: a person whom the master calls 在职 but 退休工资 lists is left out. The row's own
  // status counts as well, so a source row marked 在职 is checked even for someone the master lacks.
  const isActiveAuditRecord = ({ idCard, status }: AuditedRow) =>
    !inactive.has(idCard) &&
    !isInactiveStatusText(status) &&
    (active.has(idCard) || isActiveStatusText(status))

  const findings = new Findings()
  for (const [name, people] of sources) {
    // Renewed for each worksheet: a missing person yields one issue per worksheet, however many
    // rows there are for them.
    const missing = new Set<string>()
    for (const person of people.filter(isActiveAuditRecord)) {
      const master = masters.get(person.idCard)
      if (master)
        for (const rule of CONSISTENCY_AUDIT_SOURCES[name])
          compareCell(findings, rule, person, master)
      else if (!missing.has(person.idCard)) {
        missing.add(person.idCard)
        findings.count(MISSING_MASTER_ISSUE, buildMissingMasterIssue(person))
      }
    }
  }

  const { issues, rules } = findings
  // Each missing person went through count and raised a comparedCount, though no cell was
  // compared, so comparedCells subtracts them: 40 counts with 3 missing people among them make 37.
  const missingMasterRows = issues.filter(({ master }) => !master).length
  return {
    masterWorksheetName: PERSONNEL_MASTER_WORKSHEET,
    checkedPeople: [...masters.keys()].filter((key) => active.has(key) && !inactive.has(key))
      .length,
    comparedCells:
      rules.reduce((sum, { comparedCount }) => sum + comparedCount, 0) - missingMasterRows,
    issueCount: issues.length,
    missingMasterRows,
    generatedAt,
    rules: rules.sort(
      (a, b) => b.issueCount - a.issueCount || a.fieldLabel.localeCompare(b.fieldLabel, 'zh-CN'),
    ),
    issues,
  }
}

/** What can be settled: a person who is missing has no value to take or to give. */
export function isSettleable(
  issue: ConsistencyAuditIssue,
): issue is Required<ConsistencyAuditIssue> {
  // Required reaches only the issue's own fields: master becomes certain, while recordId and
  // updatedAt inside it stay optional.
  return issue?.severity === 'warning' && Boolean(issue.master)
}

class Findings {
  readonly issues: ConsistencyAuditIssue[] = []
  readonly rules: ConsistencyAuditResult['rules'] = []

  /** One comparison, with its issue when it found one. */
  count({ key, label }: Topic, issue?: ConsistencyAuditIssue) {
    // Tallies are found by key, so 姓名 from the four source worksheets adds up in one entry.
    let rule = this.rules.find(({ fieldKey }) => fieldKey === key)
    if (!rule) {
      rule = { fieldKey: key, fieldLabel: label, comparedCount: 0, issueCount: 0 }
      this.rules.push(rule)
    }
    rule.comparedCount++
    if (!issue) return
    rule.issueCount++
    this.issues.push(issue)
  }
}

/**
 * Stops the audit by throwing, because with an empty master everybody in service would be reported
 * as missing.
 */
function readMaster(read: ReadTable): FieldTable {
  const master = read(PERSONNEL_MASTER_WORKSHEET)
  if (!master) throw new Error(`未找到主表：${PERSONNEL_MASTER_WORKSHEET}`)
  if (!firstField(master, ID_CARD_FIELD_ALIASES))
    throw new Error(`主表缺少身份证字段：${PERSONNEL_MASTER_WORKSHEET}`)
  return master
}

function peopleOf(table?: FieldTable): AuditedRow[] {
  // A missing worksheet and a missing identity field both end in an empty list, so callers need no
  // check of their own.
  const idCardField = table && firstField(table, ID_CARD_FIELD_ALIASES)
  if (!idCardField) return []
  const statusField = firstField(table, PERSONNEL_STATUS_FIELD_ALIASES)
  return table.rows
    .map((row) => ({
      table,
      row,
      idCard: normalizeIdCardKey(row[idCardField]),
      status: cellText(row, statusField),
    }))
    .filter(({ idCard }) => idCard)
}

function idCardsOf(...groups: AuditedRow[][]): Set<string> {
  return new Set(groups.flat().map(({ idCard }) => idCard))
}

function compareCell(
  findings: Findings,
  rule: AuditFieldRule,
  person: AuditedRow,
  master: AuditedRow,
) {
  const sourceField = firstField(person.table, rule.sourceFields)
  const masterField = firstField(master.table, rule.masterFields)
  // A field that either worksheet lacks is not counted as compared, nor are two empty cells; a
  // value on one side alone is a difference.
  if (!sourceField || !masterField) return
  const [source, own] = [cellRef(person, sourceField), cellRef(master, masterField)]
  if (!source.value && !own.value) return
  if (auditValuesEqual(source.value, own.value, rule)) return findings.count(rule)
  // The master's name is preferred, so that one person's differences carry the same name even
  // where a source spells it differently.
  const name = cellText(master.row, '姓名') || nameOf(person)
  findings.count(rule, {
    ...issueHead(person, rule),
    name,
    master: own,
    source,
    severity: 'warning',
  })
}

/**
 * Leaves master out, which is how the result recognises a missing person. The value has to follow
 * the spread of cellRef, because the identity number replaces whatever was read under the label
 * 身份证字段.
 */
function buildMissingMasterIssue(person: AuditedRow): ConsistencyAuditIssue {
  return {
    ...issueHead(person, MISSING_MASTER_ISSUE),
    name: nameOf(person),
    source: { ...cellRef(person, '身份证字段'), value: person.idCard },
    severity: 'error',
  }
}

function issueHead({ table, row, idCard }: AuditedRow, { key, label }: Topic) {
  // The row id keeps two rows of one person apart, and the rule's key keeps the fields of one row
  // apart.
  return {
    key: [table.name, row.id, idCard, key].join('|'),
    idCard,
    fieldKey: key,
    fieldLabel: label,
  }
}

function cellRef({ table, row }: AuditedRow, fieldName: string): AuditCellRef {
  return {
    worksheetName: table.name,
    fieldName,
    recordId: row.id,
    value: cellText(row, fieldName),
    updatedAt: cellText(row, 'md_updated_at') || undefined,
  }
}

function nameOf({ table, row }: AuditedRow): string {
  return cellText(row, firstField(table, ['姓名', '姓名*']))
}
