import { distinct } from '../../../shared/lists.ts'
import { buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import type { BackpayFileKind } from '../../../shared/payroll/runs/push.ts'
import {
  type BackpayPushFile,
  type BackpayPushHistory,
  explainBackpayByHand,
  explainBackpayDoubt,
  explainBackpayPushBlock,
  type PreparedSalaryPush,
} from '../../../shared/payroll/runs/push-files.ts'
import type { Period } from '../../../shared/periods.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import {
  arePushesKnown,
  findOwnRestoreSince,
  readRestoredAt,
} from '../../app/restore-marker/index.ts'
import {
  hasPushedRunsWithoutFileResults,
  listMonthUploads,
  listPeriodPushFileResults,
} from '../runs/index.ts'
import {
  readBackpayPushRows,
  splitBackpayFileByCategory,
  splitSalaryImportByBatch,
} from './push-files.ts'
import { requireRun } from './regenerate.ts'
import { explainRepeatedBackpay, listUnclosedBackpay } from './unclosed-backpay.ts'

interface BackpayRows {
  rows: ReportRow[]
}

/** The run's salary and back-pay files as the portal takes them, and which of them must not go. */
export async function prepareMonthlyPayrollSalaryPush(runId: number): Promise<PreparedSalaryPush> {
  const run = requireRun(runId)
  const warnings: string[] = []
  const splitSalary = (file: string | null, label: string, defaultCode?: string) =>
    file ? splitSalaryImportByBatch(file, label, defaultCode, warnings) : []
  const salaryFiles = await splitSalary(run.salaryImportPath, '工资导入', '001')
  const retiredSalaryFiles = await splitSalary(run.retiredSalaryImportPath, '退休房补变动')
  const pieces = [
    ...(await readBackpayPieces('backpay', run.payrollBackpayPath)),
    ...(await readBackpayPieces('retired-backpay', run.retiredBackpayPath)),
  ]
  // Last, so that an upload recorded while the files were read counts too.
  const history = readBackpayPushHistory(run)
  const db = getDatabaseSync()
  const { backpay } = listMonthUploads(db, run)
  const byHand = new Set(backpay.flatMap((row) => (row.byHand ? row.rowKey : [])))
  const unclosed = listUnclosedBackpay(db, run)
  const backpayFiles = pieces.map(({ rows, ...piece }) => ({
    ...piece,
    blockedReason:
      piece.blockedReason ??
      explainBackpayPushBlock({ ...history, rowKeys: piece.rowKeys }) ??
      explainBackpayByHand(rows.filter((row) => byHand.has(buildBackpayRowKey(row))).map(nameOf)) ??
      explainRepeatedBackpay(rows, unclosed),
  }))
  const restoredAt = arePushesKnown(run) ? undefined : readRestoredAt()
  const unblocked = pieces.filter((_, index) => !backpayFiles[index].blockedReason)
  const names = distinct(unblocked.flatMap(({ rows }) => rows.map(nameOf)))
  return {
    salaryFiles,
    retiredSalaryFiles,
    backpayFiles,
    ...(restoredAt && names.length && { backpayDoubt: explainBackpayDoubt(restoredAt, names) }),
    warnings,
  }
}

async function readBackpayPieces(
  kind: BackpayFileKind,
  file: string | null,
): Promise<(BackpayPushFile & BackpayRows)[]> {
  const pieces = file ? await splitBackpayFileByCategory(file) : []
  return Promise.all(
    pieces.map(async (piece) => ({ ...piece, kind, ...(await readRows(piece.base64)) })),
  )
}

async function readRows(
  base64: string,
): Promise<BackpayRows & Pick<BackpayPushFile, 'rowKeys' | 'blockedReason'>> {
  try {
    const rows = await readBackpayPushRows(base64)
    const rowKeys = rows.map(buildBackpayRowKey)
    if (rows.length) return { rows, rowKeys }
    return { rows, rowKeys, blockedReason: '补发文件没有可识别的明细行，未自动上传' }
  } catch (error) {
    return {
      rows: [],
      rowKeys: [],
      blockedReason: `补发文件无法读取，不能判断是否重复，未自动上传：${messageOf(error)}`,
    }
  }
}

function nameOf(row: ReportRow): string {
  return toTrimmedText(row[2])
}

function readBackpayPushHistory({ year, month }: Period): BackpayPushHistory {
  return {
    periodResults: listPeriodPushFileResults(year, month),
    forgottenAt: findOwnRestoreSince({ year, month }),
    legacyPushedWithoutRecords: hasPushedRunsWithoutFileResults(year, month),
  }
}
