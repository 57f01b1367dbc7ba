/** The two versions of a record in conflict, in the user's words. */

import { isRecord } from '../../shared/json.ts'
import { formatMoneyZh, roundCents } from '../../shared/money.ts'
import type { StoredValues } from '../../shared/sync/changes.ts'
import type { SyncConflictView } from '../../shared/sync/conflicts.ts'
import { toTrimmedText } from '../../shared/text.ts'
import { TRAVEL_FEE_LABELS } from '../../shared/travel-mobile/registration.ts'
import { localTime } from '../kit/index.ts'
import {
  columnLabel,
  hasLabel,
  internalLabel,
  membersOf,
  tableLabel,
  valueText,
} from './stored-words.ts'

export interface ComparisonRow {
  key: string
  label: string
  local: string
  peer: string
  different: boolean
}

type Fields = Map<string, { label: string; value: string }>
type Entry = [key: string, label: string, value: string]

export const TRAVEL_TABLE = 'travel_application_edit'

const NOTHING = '—'
const SUMMARY_FIELDS = 5
const UNSHOWN_TRAVEL_FIELDS = ['id', 'school_id', 'status', 'lines', 'batch_no']
const UNSHOWN_LINE_FIELDS = ['id', 'application_id', 'sort_order']
const TRAVEL_FIELD_LABELS: Readonly<Record<string, string>> = {
  application_no: '登记单号',
  unit_name: '单位',
  school_name: '学校',
  school_code: '学校编码',
  applicant_name: '出差人',
  department: '部门',
  transport: '交通工具',
  traveler_count: '出差人数',
  total_days: '总天数',
  total_amount: '总金额',
  remark: '备注',
  created_at: '填报时间',
  submitted_at: '提交时间',
  updated_at: '填报更新时间',
  travel_date: '出差日期',
  start_place: '出发地',
  end_place: '目的地',
  purpose: '事由',
  days: '天数',
  hotel_nights: '住宿晚数',
  allowance_standard: '每日补助标准',
  allowance_amount: '每日补助金额',
  ...TRAVEL_FEE_LABELS,
  line_amount: '行程合计',
}

export function conflictTitle({ tableName, historyMonth }: SyncConflictView): string {
  if (historyMonth) return `${historyMonth.label}历史工资`
  return tableLabel(tableName)
}

export function localSummary(conflict: SyncConflictView): string {
  const { historyMonth, tableName, localValues } = conflict
  if (historyMonth) return monthSummary(historyMonth.localCount)
  return recordSummary(tableName, localValues) || '本机无此记录'
}

export function peerSummary(conflict: SyncConflictView): string {
  const { historyMonth, tableName, incomingValues, incomingOperation } = conflict
  if (historyMonth) return monthSummary(historyMonth.peerCount)
  if (incomingOperation === 'delete') return '对端已删除此记录'
  return recordSummary(tableName, incomingValues) || '对端记录无可显示字段'
}

export function buildTravelCompareRows(local: StoredValues, peer: StoredValues): ComparisonRow[] {
  return compare(flattenTravelRegistrationFields(local), flattenTravelRegistrationFields(peer))
}

/** Where both PCs agree, empty columns and those that no page shows are left out. */
export function buildRecordCompareRows(
  tableName: string,
  local: StoredValues,
  peer: StoredValues,
): ComparisonRow[] {
  const [ours, theirs] = [local, peer].map((values) =>
    fieldsOf(
      membersOf(tableName, values).map(([column, value]) => [
        column,
        columnLabel(tableName, column),
        valueText(column, value),
      ]),
    ),
  )
  return compare(ours, theirs)
    .filter((row) => row.different || (row.local !== NOTHING && hasLabel(tableName, row.key)))
    .map(withoutInternals)
}

function withoutInternals(row: ComparisonRow): ComparisonRow {
  const label = internalLabel(row.key)
  if (!label) return row
  const shown = (text: string, words: string) => (text === NOTHING ? text : words)
  return {
    ...row,
    label,
    local: shown(row.local, '本机的一份'),
    peer: shown(row.peer, '对端的一份'),
  }
}

function monthSummary(rowCount: number): string {
  return `整月 ${rowCount} 行（展开查看差异）`
}

function recordSummary(tableName: string, values: StoredValues): string {
  if (!Object.keys(values).length) return ''
  if (tableName === TRAVEL_TABLE) return describeTravelRegistrationVersion(values)
  const filled = membersOf(tableName, values).filter(([, value]) => toTrimmedText(value))
  const known = filled.filter(([column]) => hasLabel(tableName, column))
  return (known.length ? known : filled)
    .slice(0, SUMMARY_FIELDS)
    .map(([column, value]) => `${columnLabel(tableName, column)}：${valueText(column, value)}`)
    .join('；')
}

function describeTravelRegistrationVersion(row: StoredValues): string {
  const name = toTrimmedText(row.application_no) || `登记 ${row.server_id}`
  if (row.voided_at) return `${name}：已作废（填报内容保留，可展开核对）`
  if (!row.edited_json) return `${name}：填报原件（可展开核对全部内容）`
  try {
    const edit = JSON.parse(String(row.edited_json))
    const total = formatMoneyZh(roundCents(Number(edit.total_amount) || 0))
    const when = row.edited_at ? `（修改于 ${timeOf(row.edited_at)}）` : ''
    return `${name}：出差人 ${edit.applicant_name || '（空）'}，合计 ¥${total}，${linesOf(edit).length} 条行程${when}`
  } catch {
    return `${name}：修改内容无法解析`
  }
}

function flattenTravelRegistrationFields(row: StoredValues): Fields {
  const own = (label: string, value: string): Entry => [label, label, value]
  if (!Object.keys(row).length) return fieldsOf([own('记录状态', '无此记录')])
  const state = row.edited_json ? '本地已修改' : '填报原件'
  const entries = [
    own('记录状态', row.voided_at ? '已作废' : state),
    own('本地修改时间', timeOf(row.edited_at)),
    own('作废时间', timeOf(row.voided_at)),
  ]
  try {
    const [received, edit] = [row.registration_json, row.edited_json].map((text) =>
      text ? JSON.parse(String(text)) : undefined,
    )
    const registration = { ...received, ...edit, application_no: row.application_no }
    entries.push(...travelEntries(registration, UNSHOWN_TRAVEL_FIELDS))
    if (!received) entries.push(own('填报原件', '旧记录未包含原件，需要接收原件后核对'))
    for (const [index, line] of linesOf(registration).entries())
      entries.push(...travelEntries(line, UNSHOWN_LINE_FIELDS, `行程 ${index + 1} · `))
  } catch {
    entries.push(own('填报内容', '无法解析，请勿在未核实内容时选择版本'))
  }
  return fieldsOf(entries)
}

function travelEntries(record: object, unshown: readonly string[], prefix = ''): Entry[] {
  return Object.entries(record)
    .filter(([name]) => !unshown.includes(name))
    .map(([name, value]) => [
      prefix + name,
      prefix + (TRAVEL_FIELD_LABELS[name] ?? name),
      valueText(name, value),
    ])
}

function linesOf({ lines }: { lines?: unknown }): object[] {
  return Array.isArray(lines) ? lines.filter(isRecord) : []
}

function timeOf(stored: unknown): string {
  return stored ? localTime(String(stored)) : NOTHING
}

function fieldsOf(entries: readonly Entry[]): Fields {
  return new Map(entries.map(([key, label, value]) => [key, { label, value: value || NOTHING }]))
}

function compare(ours: Fields, theirs: Fields): ComparisonRow[] {
  return [...new Map([...ours, ...theirs])].map(([key, { label }]) => {
    const [local, peer] = [ours, theirs].map((fields) => fields.get(key)?.value ?? NOTHING)
    return { key, label, local, peer, different: local !== peer }
  })
}
