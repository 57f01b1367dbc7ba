/*
 * Works out what differs between two snapshots of one salary month, as texts ready to show to
 * whoever must decide between them. Records are first indexed per person, salary type and batch,
 * then compared field by field under the same key, and the rows of the month itself come last.
 * Every comparison ends in `differing`, which keeps only pairs whose shown texts differ. All
 * functions are pure and share no state.
 */
import { isRecord } from '../json.ts'
import { roundCents } from '../money.ts'
import { formatPeriodZh } from '../periods.ts'
import { toTrimmedText } from '../text.ts'
import { syncCanonicalJson } from './canonical-json.ts'
import {
  type HistoryMonthSnapshot,
  historyRowContent,
  isSealedLocalMonth,
} from './history-months.ts'

export interface HistoryMonthDifference {
  person: string
  field: string
  local: string
  peer: string
}

export interface HistoryMonthDiff {
  label: string
  localCount: number
  peerCount: number
  /**
   * True whenever the snapshot has no period, so also for a month that was never created.
   */
  localDeleted: boolean
  peerDeleted: boolean
  /** Null when a record has no readable net pay. */
  localActualPay: string | null
  peerActualPay: string | null
  differences: HistoryMonthDifference[]
}

type Content = Record<string, unknown>
type Comparison = [field: string, local: unknown, peer: unknown]

const WHOLE_MONTH = '整月'
/**
 * In order of preference: the first field with a non-blank text counts, the others are ignored.
 */
const NET_PAY_FIELDS = ['实发合计', '实发工资合计', '实发工资', '实发金额']
const PERIOD_FIELDS = {
  历史字段配置: 'field_configs_json',
  工资类别清单: 'salary_categories',
  封存标记: 'sealed',
}

export function buildHistoryMonthDiff(
  local: HistoryMonthSnapshot,
  peer: HistoryMonthSnapshot,
): HistoryMonthDiff {
  const [localPeople, peerPeople] = [local, peer].map(indexRecords)
  // Local people come first, then those whom only the peer has.
  const people = new Set([...localPeople.keys(), ...peerPeople.keys()])
  return {
    label: formatPeriodZh(local.key),
    localCount: local.records.length,
    peerCount: peer.records.length,
    localDeleted: !local.period,
    peerDeleted: !peer.period,
    localActualPay: totalNetPay(localPeople.values()),
    peerActualPay: totalNetPay(peerPeople.values()),
    differences: [
      ...differing(WHOLE_MONTH, [
        ['档案来源', sourceOf(local), sourceOf(peer)],
        ['人员明细行数', local.records.length, peer.records.length],
      ]),
      ...[...people].flatMap((key) => comparePerson(localPeople.get(key), peerPeople.get(key))),
      ...comparePeriodRows(local, peer),
    ],
  }
}

function sourceOf({ period }: HistoryMonthSnapshot): string {
  if (!period) return '无此月份（已删除或尚未建立）'
  if (isSealedLocalMonth(period)) return '本地月结封存'
  return period.snapshot_source === 'local' ? '本地历史' : '一体化或文件回补'
}

/**
 * Sorting the canonical texts before numbering makes the result independent of row order. Two rows
 * with the same key are stored under `key` and `key#2`, so neither overwrites the other.
 */
function indexRecords({ records }: HistoryMonthSnapshot): Map<string, Content> {
  const index = new Map<string, Content>()
  const counts = new Map<string, number>()
  for (const text of records.map((row) => syncCanonicalJson(historyRowContent(row))).sort()) {
    const content: Content = JSON.parse(text)
    const key = syncCanonicalJson([content.id_card, content.salary_type_id, content.batch_id])
    const count = (counts.get(key) ?? 0) + 1
    counts.set(key, count)
    index.set(count > 1 ? `${key}#${count}` : key, content)
  }
  return index
}

function comparePerson(local?: Content, peer?: Content): HistoryMonthDifference[] {
  const { name, id_card, salary_category, batch_name } = local ?? peer ?? {}
  const person = [name, id_card, salary_category, batch_name].filter(Boolean).join(' / ')
  const [localFields, peerFields] = [local, peer].map(fieldsOf)
  const differences = differing(person, [
    ['人员明细', local ? '存在' : '不存在', peer ? '存在' : '不存在'],
    ...Object.keys({ ...localFields, ...peerFields }).map(
      (field): Comparison => [field, localFields[field], peerFields[field]],
    ),
  ])
  // No named field differs, yet columns outside `fieldsOf` may; then the whole contents are
  // compared, and equal ones still give an empty list.
  return differences.length ? differences : differing(person, [['其他原始业务内容', local, peer]])
}

function fieldsOf(record?: Content): Content {
  if (!record) return {}
  // Entries of `values_json` are spread last, so one named like a fixed field replaces it.
  return {
    姓名: record.name,
    工资类别: record.salary_category,
    工资批次: record.batch_name,
    单位: record.unit_name,
    ...(isRecord(record.values_json) ? record.values_json : {}),
  }
}

function comparePeriodRows(local: HistoryMonthSnapshot, peer: HistoryMonthSnapshot) {
  // A missing period already shows up as a different source in the whole-month lines.
  if (!local.period || !peer.period) return []
  const [ours, theirs] = [local.period, peer.period].map(historyRowContent)
  return differing(
    WHOLE_MONTH,
    Object.entries(PERIOD_FIELDS).map(([field, column]) => [field, ours[column], theirs[column]]),
  )
}

function differing(person: string, comparisons: Comparison[]): HistoryMonthDifference[] {
  // Compares texts, not values: the number 1 and the text "1" count as equal, as do null and a
  // missing field.
  return comparisons
    .map(([field, local, peer]) => ({ person, field, local: shown(local), peer: shown(peer) }))
    .filter(({ local, peer }) => local !== peer)
}

function shown(value: unknown): string {
  if (value === null || value === undefined) return '—'
  return typeof value === 'object' ? syncCanonicalJson(value) : String(value)
}

/**
 * Sums in whole cents to avoid drift of fractions: "1,234.50" adds 123450 and alone gives
 * "1234.50". A record without a readable amount makes the total null, while no records give
 * "0.00".
 */
function totalNetPay(records: Iterable<Content>): string | null {
  let totalCents = 0
  for (const record of records) {
    const fields = fieldsOf(record)
    const text = NET_PAY_FIELDS.map((field) => toTrimmedText(fields[field])).find(Boolean)
    const amount = Number(text?.replaceAll(',', ''))
    totalCents += Math.round(roundCents(amount) * 100)
    if (!Number.isFinite(amount) || !Number.isSafeInteger(totalCents)) return null
  }
  return (totalCents / 100).toFixed(2)
}
