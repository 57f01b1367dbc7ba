/*
 * Collects what a run has to upload and decides which back-pay files must stay here. The salary
 * files are split first, then the back-pay files are split and their rows read back from the bytes
 * to be uploaded. Only then does one transaction compare those rows with earlier uploads and note
 * whom the clerk has to enter by hand. Preparing a push thus writes to the database and can change
 * what a later preparation allows.
 */
import { distinct } from '../../../shared/lists.ts'
import { buildBackpayRowKey } from '../../../shared/payroll/outputs/backpay.ts'
import type { ReportRow } from '../../../shared/payroll/outputs/report.ts'
import type { BackpayFileKind } from '../../../shared/payroll/runs/push.ts'
import {
  type BackpayPushFile,
  type BackpayPushHistory,
  explainBackpayDoubt,
  explainBackpayPushBlock,
  explainUnconfirmedBackpay,
  type PreparedSalaryPush,
} from '../../../shared/payroll/runs/push-files.ts'
import type { MonthlyPayrollRun } from '../../../shared/payroll/runs/runs.ts'
import type { Period } from '../../../shared/periods.ts'
import { messageOf, toTrimmedText } from '../../../shared/text.ts'
import { type Connection, transact } from '../../app/database/index.ts'
import {
  arePushesKnown,
  findOwnRestoreSince,
  readRestoredAt,
} from '../../app/restore-marker/index.ts'
import {
  hasPushedRunsWithoutFileResults,
  listMonthUploads,
  listPeriodPushFileResults,
  noteBackpayByHand,
  wasBackpayCutOff,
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

type BackpayPiece = BackpayPushFile & BackpayRows

/**
 * The run's salary and back-pay files as the portal takes them, and which of them must not go. Whom the
 * clerk is thereby sent to enter by hand, no PC may upload later.
 */
export async function prepareMonthlyPayrollSalaryPush(
  runId: number,
  isBackpayUnwanted = false,
): Promise<PreparedSalaryPush> {
  const run = requireRun(runId)
  const warnings: string[] = []
  // A run without the file adds nothing. The calls share the warnings array and are awaited in
  // turn, so the warnings come in the order of the files.
  const splitSalary = (file: string | null, label: string, defaultCode?: string) =>
    file ? splitSalaryImportByBatch(file, label, defaultCode, warnings) : []
  const salaryFiles = await splitSalary(run.salaryImportPath, '工资导入', '001')
  const retiredSalaryFiles = await splitSalary(run.retiredSalaryImportPath, '退休房补变动')
  const pieces = [
    ...(await readBackpayPieces('backpay', run.payrollBackpayPath)),
    ...(await readBackpayPieces('retired-backpay', run.retiredBackpayPath)),
  ]
  // Last, so that an upload recorded while the files were read counts too.
  const backpayFiles = await transact((db) => holdBackpayBack(db, run, pieces, isBackpayUnwanted))
  const restoredAt = arePushesKnown(run) ? undefined : readRestoredAt()
  const isInDoubt = restoredAt || wasBackpayCutOff(run)
  // Pieces and backpayFiles are matched by index, so holdBackpayBack has to return one file per
  // piece in the same order.
  const unblocked = pieces.filter((_, index) => !backpayFiles[index].blockedReason)
  const names = distinct(unblocked.flatMap(({ rows }) => rows.map(nameOf)))
  // The doubt is raised only if some unblocked file names a person. Otherwise the spread value is
  // falsy and adds no field.
  return {
    salaryFiles,
    retiredSalaryFiles,
    backpayFiles,
    ...(isInDoubt && names.length && { backpayDoubt: explainBackpayDoubt(names, restoredAt) }),
    warnings,
  }
}

/** Each file with the reason why it stays here, if there is one. */
function holdBackpayBack(
  db: Connection,
  run: MonthlyPayrollRun,
  pieces: readonly BackpayPiece[],
  isUnwanted: boolean,
): BackpayPushFile[] {
  const history = readBackpayPushHistory(run)
  // Keys of the back pay already uploaded for the run's month.
  const inPortal = new Set(listMonthUploads(db, run).backpay.map(({ rowKey }) => rowKey))
  const unclosed = listUnclosedBackpay(db, run)
  return pieces.map(({ rows, ...piece }) => {
    const { kind, fileName, rowKeys } = piece
    const repeated = rows.filter((row) => inPortal.has(buildBackpayRowKey(row)))
    const block =
      explainBackpayPushBlock({ ...history, rowKeys }) ??
      explainUnconfirmedBackpay(repeated.map(nameOf))
    // Once it is cleared from the tables, the tax beside it may still go up.
    const unclosedBlock = explainRepeatedBackpay(rows, unclosed)
    // Noted are the rows of a file that is blocked or unwanted. A block for an unclosed month
    // alone notes no one, even if the clerk declined the upload, since part of the file may still
    // go up later.
    if (block || (isUnwanted && !unclosedBlock)) {
      // Rows already in the portal need no entry by hand. Of the keys A and B with A uploaded,
      // just B is noted.
      const asked = rowKeys.filter((rowKey) => !inPortal.has(rowKey))
      noteBackpayByHand(db, run, { kind, fileName, rowKeys: asked })
    }
    const choice = isUnwanted ? '已按选择不传，一体化里缺少的请手工录入' : undefined
    // The first reason found wins: an unreadable or empty file, then this month's uploads, then an
    // unclosed month, and last the clerk's choice.
    return { ...piece, blockedReason: piece.blockedReason ?? block ?? unclosedBlock ?? choice }
  })
}

async function readBackpayPieces(
  kind: BackpayFileKind,
  file: string | null,
): Promise<BackpayPiece[]> {
  const pieces = file ? await splitBackpayFileByCategory(file) : []
  return Promise.all(
    pieces.map(async (piece) => ({ ...piece, kind, ...(await readRows(piece.base64)) })),
  )
}

async function readRows(
  base64: string,
): Promise<BackpayRows & Pick<BackpayPushFile, 'rowKeys' | 'blockedReason'>> {
  // A piece that cannot be read is blocked instead of failing the whole preparation. Its empty
  // rows and keys make sure that it adds no names and no notes.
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
  // The history covers the whole month, not just this run, so that results of its other runs count
  // too.
  return {
    periodResults: listPeriodPushFileResults(year, month),
    forgottenAt: findOwnRestoreSince({ year, month }),
    legacyPushedWithoutRecords: hasPushedRunsWithoutFileResults(year, month),
  }
}
