/** Back pay adds up in the portal and never goes there twice, so a later change has to be named. */

import { formatMoneyZh, sameCents, sumMoney } from '../../money.ts'
import { toTrimmedText } from '../../text.ts'
import {
  BACKPAY_SHEET_NAME,
  type BackpayAmountKind,
  backpayAmount,
  buildBackpayRowKey,
  RETIRED_BACKPAY_SHEET_NAME,
} from '../outputs/backpay.ts'
import type { ReportRow, ReportSheet } from '../outputs/report.ts'
import type { BackpayRowKey } from './push.ts'
import { groupBackpayRowsByCategory } from './push-files.ts'
import type { UploadedBackpayRow } from './uploads.ts'

/** The salary tables do not divide back pay as the workbook does. Deductions are negative there. */
const ITEMS: [name: string, kinds: BackpayAmountKind[], sign: 1 | -1][] = [
  [
    '补发工资',
    ['basicIncrease', 'performanceIncrease', 'basicDeduction', 'performanceDeduction'],
    1,
  ],
  ['个税', ['taxDeduction'], -1],
  ['保险补扣', ['insuranceArrears'], -1],
]

interface Circumstances {
  /** False after a restore: then a row of which no upload is known may be in the portal too. */
  knowsAllUploads?: boolean
  /**
   * A closed month is pushed no more, and reminded of what it holds. Else a file without any uploaded
   * row will still go up.
   */
  isClosed?: boolean
}

/** Of active staff and the retired. */
export function backpayRowsOf(sheets: readonly ReportSheet[]): ReportRow[] {
  return sheets
    .filter(({ name }) => [BACKPAY_SHEET_NAME, RETIRED_BACKPAY_SHEET_NAME].includes(name))
    .flatMap(({ rows }) => rows)
}

/** Each person whose back pay in the portal is not that of the sheets, with both amounts. */
export function listBackpayDifferences(
  sheets: readonly ReportSheet[],
  uploads: readonly UploadedBackpayRow[],
  { knowsAllUploads = true, isClosed = false }: Circumstances = {},
): string[] {
  const uploaded = new Map(uploads.map((upload) => [upload.rowKey, upload]))
  const rows = backpayRowsOf(sheets)
  const held = (isClosed ? rows : listHeldBackRows(rows, uploaded))
    .filter((row) => knowsAllUploads || uploaded.has(buildBackpayRowKey(row)))
    .flatMap((row) => describe(row, uploaded.get(buildBackpayRowKey(row))))
  if (isClosed) return held
  const keys = new Set(rows.map(buildBackpayRowKey))
  const gone = uploads.filter(({ rowKey }) => !keys.has(rowKey))
  return [...held, ...gone.flatMap((upload) => describe([], upload))]
}

/**
 * Whom a generation with these sheets has sent to the portal: a file with a row that is there already
 * never goes up, so the clerk is asked to enter its other rows by hand.
 */
export function listBackpayByHand(
  sheets: readonly ReportSheet[],
  uploaded: ReadonlyMap<BackpayRowKey, UploadedBackpayRow>,
): UploadedBackpayRow[] {
  return listHeldBackRows(backpayRowsOf(sheets), uploaded)
    .map((byHand) => ({ rowKey: buildBackpayRowKey(byHand), isCertain: true, row: [], byHand }))
    .filter(({ rowKey }) => uploaded.get(rowKey)?.byHand || !uploaded.has(rowKey))
}

/** Empty when there are none. */
export function describeBackpayDifferences(differences: readonly string[]): string {
  if (!differences.length) return ''
  return [
    '以下人员本月已上传的补发与报表不符。补发在一体化里是累加的，程序不会再次上传，请到一体化逐人更正：',
    ...differences.map((difference) => `· ${difference}`),
  ].join('\n')
}

function listHeldBackRows(
  rows: readonly ReportRow[],
  uploaded: ReadonlyMap<BackpayRowKey, UploadedBackpayRow>,
): ReportRow[] {
  return [...groupBackpayRowsByCategory(rows).values()]
    .filter((file) => file.some((row) => uploaded.has(buildBackpayRowKey(row))))
    .flat()
}

function describe(row: ReportRow, upload?: UploadedBackpayRow): string[] {
  // Of some uploads only the ledger tells, and that keeps no amounts.
  const { row: before = upload ? row : [], byHand = before, isCertain = true } = upload ?? {}
  const items = ITEMS.flatMap(([name, kinds, sign]) => {
    const [due, there, asked] = [row, before, byHand].map(
      (cells) => sign * sumMoney(kinds.map((kind) => backpayAmount(cells, kind))),
    )
    const dueText = `${name}应为 ${formatMoneyZh(due)}`
    if (!sameCents(due, there)) return `${dueText}、已上传 ${formatMoneyZh(there)}`
    return sameCents(due, asked) ? [] : `${dueText}、曾提示手工录入 ${formatMoneyZh(asked)}`
  })
  if (!items.length) return []
  const [idCard, , name] = row.length ? row : byHand
  const doubt = isCertain ? '' : '（上传结果不明）'
  return [`${toTrimmedText(name) || idCard} ${items.join('，')}${doubt}`]
}
