import { formatLocalDate } from '../../dates.ts'
import { distinct } from '../../lists.ts'
import { formatPeriodZh, type Period } from '../../periods.ts'
import { toTrimmedText, withoutBlanks } from '../../text.ts'
import type { ImportWorkbookSheet, ReportRow } from '../outputs/report.ts'
import {
  type BackpayFileKind,
  type BackpayRowKey,
  isBackpayFileKind,
  type PushFileResult,
} from './push.ts'

/** One file as it is uploaded. */
export interface PushFilePayload {
  /** The import file it was taken from. */
  filePath: string
  fileName: string
  base64: string
  size: number
  /** The batch sheet of a salary file, the salary category of a back-pay file. */
  salaryType: string
  rowCount: number
  /** Only of salary files. */
  batchCode?: string
}

export interface BackpayPushFile extends PushFilePayload {
  kind: BackpayFileKind
  rowKeys: BackpayRowKey[]
  /** Absent when the file may be uploaded. */
  blockedReason?: string
}

export interface PreparedSalaryPush {
  salaryFiles: PushFilePayload[]
  retiredSalaryFiles: PushFilePayload[]
  backpayFiles: BackpayPushFile[]
  /** Why the back pay that is not held back may be in the portal already. */
  backpayDoubt?: string
  warnings: string[]
}

/** All that is known of the back pay that went to the portal in a month. */
export interface BackpayPushHistory {
  periodResults: readonly PushFileResult[]
  /** ISO time of this PC's restore that leaves some of it unknown here. */
  forgottenAt?: string
  legacyPushedWithoutRecords: boolean
}

const NO_CATEGORY = '未填工资类别'
const USUAL_BATCH_COLUMN = 8

/** The portal adds up what is uploaded, so a row that may be there already never goes again. */
export function explainBackpayPushBlock({
  rowKeys,
  periodResults,
  forgottenAt,
  legacyPushedWithoutRecords,
}: BackpayPushHistory & { rowKeys: readonly BackpayRowKey[] }): string | undefined {
  if (forgottenAt)
    return `本机在 ${formatLocalDate(new Date(forgottenAt))} 恢复过备份，恢复前本期补发是否已上传一体化无法确认，为防止重复累加不自动上传，请到一体化核实后人工处理`
  if (legacyPushedWithoutRecords)
    return '本期工资在升级前已经推送过，当时没有逐文件记录，补发是否已上传一体化无法确认。补发是累加导入，为防止重复不自动上传，请到一体化核实后人工处理'

  const uploaded = backpayKeysWith('success', periodResults)
  const uncertain = backpayKeysWith('unknown', periodResults)
  const repeated = rowKeys.filter((key) => key && (uploaded.has(key) || uncertain.has(key)))
  if (!repeated.length) return undefined
  const idCards = repeated.slice(0, 5).map((key) => key.split('|')[0])
  const people = idCards.join('、') + (repeated.length > 5 ? ' 等' : '')
  const uncertainCount = repeated.filter((key) => uncertain.has(key)).length
  const detail = uncertainCount
    ? `其中 ${uncertainCount} 行上次上传结果不明`
    : '这些行本期已上传成功过'
  return `本文件有 ${repeated.length} 行补发（${people}）本期已经上传过或结果不明（${detail}）。补发在一体化里是累加的，为防止重复不自动上传；如需更正请到一体化核实后人工处理`
}

/**
 * Nothing here tells what the other PC had uploaded before its restore, or an earlier version before its push
 * was cut off, so the user looks and decides.
 */
export function explainBackpayDoubt(names: readonly string[], restoredAt?: string): string {
  const event = restoredAt
    ? `另一台电脑在 ${formatLocalDate(new Date(restoredAt))} 恢复过备份，无法确认恢复前`
    : '本期工资有一次推送中断，无法确认中断前'
  const advice = `${event}是否已上传 ${names.length} 人的本期补发。补发在一体化里是累加的，再传一次就会重复发放。请先关闭本提示，到一体化核对，然后重新推送：
· 一体化里都还没有的，点“上传补发”。
· 已经有的，或者有一部分的，点“不传补发”，其余文件照常推送；缺少的到一体化手工录入，本月不再自动上传。`
  return withPeople(advice, names)
}

/** Of whoever was to be entered by hand, and of those whose upload had no clear answer. */
export function explainUnconfirmedBackpay(names: readonly string[]): string | undefined {
  if (!names.length) return undefined
  const advice = `${names.length} 人的补发补扣（包括个税）可能还没有进入一体化，程序不再上传。请按报表的“补发工资”和“退休补发工资”到一体化逐人核对：缺少的手工录入，金额不符的更正。补发在一体化里是累加的，已经有的不要再录入。`
  return withPeople(advice, names)
}

/** Only a close clears back pay in the tables: until then an earlier month's may still stand there. */
export function explainUnclosedBackpay(names: readonly string[], uploadedIn: Period): string {
  const month = formatPeriodZh(uploadedIn)
  const advice = [
    `${names.length} 人的补发补扣在${month}已经上传过或结果不明，此后没有月结记录，工资数据里可能还是同一笔。补发在一体化里是累加的，为防止重复，他们所在的补发文件不自动上传，同一文件里其他人的补发和个税也不会上传。`,
    '· 是同一笔的，请从工资数据或工资表里清除，再重新生成。',
    '· 确实是新的，请到一体化手工录入这个文件的全部内容。',
    '本月月结之后，下个月就不会再这样拦下。',
  ].join('\n')
  return withPeople(advice, names)
}

export function groupBackpayRowsByCategory(rows: readonly ReportRow[]): Map<string, ReportRow[]> {
  return Map.groupBy(rows, (row) => toTrimmedText(row[3]) || NO_CATEGORY)
}

export function appendSalaryTypeToFileName(fileName: string, salaryType: string): string {
  const suffix = (salaryType || NO_CATEGORY).replace(/[<>:"/\\|?*\p{Cc}]/gu, '_').slice(0, 24)
  const [, base = fileName, extension = '.xls'] = fileName.match(/^(.+)(\.[^.]+)$/) ?? []
  return `${base}_${suffix}${extension}`
}

/** 001, or 001-002 where the second three digits name the batch. */
export function isBatchCode(text: string): boolean {
  return /^\d{3}(-\d{3})?$/.test(text)
}

/** The codes that a batch sheet claims; `batchCode` only where it claims exactly one. */
export function readBatchCodes(
  { name, aoa: [header = [], ...rows] }: ImportWorkbookSheet,
  defaultCode?: string,
): { codes: string[]; batchCode?: string } {
  const headed = header.findIndex(
    (cell) => withoutBlanks(cell).replace(/[*＊]/g, '') === '工资批次编码',
  )
  const column = headed < 0 && header.length > USUAL_BATCH_COLUMN ? USUAL_BATCH_COLUMN : headed
  const inRows = rows
    .map((row) => toTrimmedText(row[column]))
    .filter((code) => /^\d{3}$/.test(code))
  const inName = name.split('-').at(1)
  const codes = inRows.length ? distinct(inRows) : [inName ?? defaultCode ?? []].flat()
  const isClear = codes.length === 1 && (!inName || inName === codes[0])
  return { codes, batchCode: isClear ? codes[0] : undefined }
}

/** All of them, as whoever is left out may get nothing; last, as a hundred names would hide the advice. */
function withPeople(advice: string, names: readonly string[]) {
  return `${advice}\n人员：${names.join('、')}`
}

function backpayKeysWith(outcome: PushFileResult['outcome'], results: readonly PushFileResult[]) {
  return new Set(
    results
      .filter((result) => isBackpayFileKind(result.kind) && result.outcome === outcome)
      .flatMap(({ rowKeys = [] }) => rowKeys.map((key) => key.trim())),
  )
}
