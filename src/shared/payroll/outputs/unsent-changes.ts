/** What no import file can bring to the portal, so that somebody must correct it there. */

import { distinct } from '../../lists.ts'
import { formatMoneyZh, parseNumberLoose, roundMoney, sameCents, sumMoney } from '../../money.ts'
import { computeSalaryTotals } from '../../worksheets/salary.ts'
import type { HistorySalaryRecordInput } from '../history/history.ts'
import { isBatchCode } from '../runs/push-files.ts'
import type { UploadedSalaryRow } from '../runs/uploads.ts'
import { historyRowsOfTable } from '../tables/history-rows.ts'
import {
  batchCodeOfRow,
  groupCurrentRowsByPerson,
  idCardBatchKey,
  type PersonRows,
  type SalaryTableRowsCache,
} from '../tables/salary-people.ts'

type TableName = '在职工资' | '退休工资' | '其他工资'
type Fields = Readonly<Record<string, unknown>>

/** A row as the portal pays it, unless somebody has changed it there. */
interface PortalRow {
  idCard: string
  name: string
  batchCode: string
  fields: Fields
}

interface Finding {
  name: string
  finding: string
}

const UPLOAD_KINDS = { 在职工资: 'salary', 退休工资: 'retired-salary', 其他工资: undefined }

/** `sealed` is last month as this program's close sealed it; without it only uploads are known. */
export function listUnsentChanges(
  tables: SalaryTableRowsCache,
  sealed: readonly HistorySalaryRecordInput[] | null,
  uploads: readonly UploadedSalaryRow[],
): string[] {
  const peopleOf = (table: TableName) => groupCurrentRowsByPerson(tables.get(table) ?? [])
  const portalOf = (table: TableName, uploaded: readonly UploadedSalaryRow[] = []) =>
    portalRowsOf(table, sealed ?? [], uploaded)
  const certain = uploads.filter(({ isCertain }) => isCertain)
  const removed = (['在职工资', '退休工资'] as const).flatMap((table) =>
    // Whoever may still be paid is named, whether the uncertain uploads arrived or not.
    listRemovedRows(table, peopleOf(table), [
      ...portalOf(table, certain),
      ...portalOf(table, uploads),
    ]),
  )
  const survivors = peopleOf('其他工资')
  const changed = [
    ...(sealed ? listSurvivorChanges(survivors, portalOf('其他工资')) : []),
    ...survivors.flatMap(listBackpay),
    ...(sealed ? listRetiredChanges(peopleOf('退休工资'), portalOf('退休工资')) : []),
  ]
  return [
    ...warningOf('以下工资已从工资表中删去，没有导入文件能让一体化停发，请到一体化处理：', removed),
    ...warningOf('以下变动没有导入文件可以带去一体化，请到一体化核对更正：', changed),
  ]
}

/** Back pay is for one month only. The totals of 其他工资 may come from the workbook alone. */
function portalRowsOf(
  table: TableName,
  sealed: readonly HistorySalaryRecordInput[],
  uploads: readonly UploadedSalaryRow[],
): PortalRow[] {
  const rows = new Map<string, PortalRow>()
  for (const row of historyRowsOfTable(table, sealed)) {
    const { 证件号码: idCard, 姓名: name, 工资批次编码: batchCode } = row
    const fields = withoutBackpay(row)
    rows.set(idCardBatchKey(idCard, batchCode), { idCard, name, batchCode, fields })
  }
  for (const { kind, idCard, name, batchCode, amounts } of uploads) {
    if (kind !== UPLOAD_KINDS[table]) continue
    const key = idCardBatchKey(idCard, batchCode)
    const fields = { ...rows.get(key)?.fields, ...amounts }
    rows.set(key, { idCard, name, batchCode, fields })
  }
  return [...rows.values()]
}

function withoutBackpay<Row extends Fields>(row: Row): Row {
  const 实发合计 = roundMoney(parseNumberLoose(row.实发合计) - survivorBackpayOf(row))
  return { ...row, 实发合计, 补发工资: 0, 补扣工资: 0 }
}

/** A total that the workbook has stated is not the sum of its row: then it holds no back pay. */
function survivorBackpayOf(row: Fields): number {
  const amountOf = (field: string) => parseNumberLoose(row[field])
  const { 实发合计 } = computeSalaryTotals('其他工资', amountOf)
  return sameCents(实发合计, amountOf('实发合计')) ? amountOf('补发工资') : 0
}

function listRemovedRows(
  table: TableName,
  people: readonly PersonRows[],
  portal: readonly PortalRow[],
): Finding[] {
  const batchesOf = new Map(people.map(({ idCard, rows }) => [idCard, rows.map(batchCodeOfRow)]))
  const removed = new Map<string, { idCard: string; name: string; place: string; pay: number }>()
  for (const { idCard, name, batchCode, fields } of portal) {
    const batches = batchesOf.get(idCard) ?? []
    // A row without a code may be any of the person's.
    const isThere = batches.some((own) => own === batchCode || !isBatchCode(own))
    if (isThere || (batches.length && !isBatchCode(batchCode))) continue
    const { 实发合计 } = computeSalaryTotals(table, (field) => parseNumberLoose(fields[field]))
    const key = idCardBatchKey(idCard, batchCode)
    if (!实发合计 || removed.has(key)) continue
    // Whoever has retired is still in another table.
    const place = batches.length ? `${table} ${batchCode} 批次` : table
    removed.set(key, { idCard, name, place, pay: 实发合计 })
  }
  const byPlace = Map.groupBy(removed.values(), ({ idCard, place }) => `${idCard} ${place}`)
  return Array.from(byPlace.values(), (rows) => {
    const [{ idCard, name, place }] = rows
    const pay = formatMoneyZh(sumMoney(rows.map((row) => row.pay)))
    return { name: name || idCard, finding: `${place}每月 ${pay}` }
  })
}

function listSurvivorChanges(people: readonly PersonRows[], portal: readonly PortalRow[]) {
  const lasting = people.map((person) => ({ ...person, rows: person.rows.map(withoutBackpay) }))
  return listChangedAmounts('实发合计', lasting, portal)
}

/** Only that of active staff and the retired has a file. */
function listBackpay({ name, idCard, rows }: PersonRows): Finding[] {
  const amount = sumMoney(rows.map(survivorBackpayOf))
  return amount
    ? [{ name: name || idCard, finding: `补发工资 ${formatMoneyZh(amount)}（只发本月一次）` }]
    : []
}

/** The housing subsidy has a file of its own. */
function listRetiredChanges(people: readonly PersonRows[], portal: readonly PortalRow[]) {
  const present = new Set(people.map(({ idCard }) => idCard))
  const stillPaid = portal.filter(({ idCard }) => present.has(idCard))
  return ['其他一', '代扣工资'].flatMap((field) => listChangedAmounts(field, people, stillPaid))
}

function listChangedAmounts(
  field: string,
  people: readonly PersonRows[],
  portal: readonly PortalRow[],
): Finding[] {
  const amountsOf = (rows: readonly Fields[]) =>
    sumMoney(rows.map((fields) => parseNumberLoose(fields[field])))
  const now = new Map(people.map((person) => [person.idCard, person]))
  const before = Map.groupBy(portal, ({ idCard }) => idCard)
  return distinct([...before.keys(), ...now.keys()]).flatMap((idCard) => {
    const rows = before.get(idCard) ?? []
    const person = now.get(idCard)
    const [from, to] = [amountsOf(rows.map(({ fields }) => fields)), amountsOf(person?.rows ?? [])]
    if (sameCents(from, to)) return []
    const name = person?.name || rows.at(0)?.name || idCard
    return { name, finding: `${field} ${formatMoneyZh(from)}→${formatMoneyZh(to)}` }
  })
}

/** People with the same finding stand together: a winter allowance concerns all of them. */
function warningOf(lead: string, findings: readonly Finding[]): string[] {
  if (!findings.length) return []
  const groups = Map.groupBy(findings, ({ finding }) => finding)
  const lines = Array.from(groups, ([finding, people]) => {
    const names = people.map(({ name }) => name)
    return `· ${names.join('、')} ${finding}`
  })
  return [[lead, ...lines].join('\n')]
}
