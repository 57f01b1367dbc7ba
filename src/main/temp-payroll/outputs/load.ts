/*
 * Turns a request for temporary payroll output into checked options and then into everything
 * needed to write it: snapshot, rendered report and the ids to record it under. Options must be
 * parsed first, since loading relies on their defaults and ranges. The snapshot comes from the
 * earliest output of the version if there is one, and from the ledger otherwise. The check for the
 * current version is exported because saving repeats it.
 */
import { isRecord } from '../../../shared/json.ts'
import { isPositiveInteger } from '../../../shared/numbers.ts'
import { isMonthKey, monthAfter } from '../../../shared/periods.ts'
import { PAPERS } from '../../../shared/print/kinds.ts'
import { normalizeReportPrintProfile } from '../../../shared/print/profiles.ts'
import {
  isTemporaryDocument,
  type TemporaryOutputResult,
  type TemporaryPayrollOutputRequest,
} from '../../../shared/temp-payroll/outputs.ts'
import {
  buildTemporaryPayrollOutputSnapshot,
  parseTemporaryPayrollOutputSnapshot,
} from '../../../shared/temp-payroll/snapshot.ts'
import { now } from '../../app/clock.ts'
import type { Connection } from '../../app/database/index.ts'
import {
  getTemporaryPayrollLedgerView,
  getTemporaryPayrollVersion,
  readTemporaryPayrollUnitContext,
} from '../ledger/index.ts'
import { buildTemporaryPayrollReportHtml } from './html.ts'

export type OutputOptions = ReturnType<typeof parseTemporaryPayrollOutputOptions>
export type LoadedOutput = ReturnType<typeof loadTemporaryPayrollOutput>

const LARGEST_DOCUMENT_BYTES = 20 * 1024 * 1024

/**
 * Fills in defaults and refuses anything malformed. `includesEmployer` is only the fallback: an
 * explicit includeEmployer in the request wins, even when it is false.
 */
export function parseTemporaryPayrollOutputOptions(
  given: TemporaryPayrollOutputRequest,
  includesEmployer = false,
) {
  if (!isRecord(given as unknown) || !isMonthKey(given.period) || !isPositiveInteger(given.version))
    throw new Error('请选择已保存的临时工资月份和版本')
  const { period, version, includeEmployer = includesEmployer, requireCurrent = true } = given
  const { printerName = '', paper = 'a4', document = 'ledger', reportPeriod } = given
  if (
    typeof includeEmployer !== 'boolean' ||
    typeof requireCurrent !== 'boolean' ||
    typeof printerName !== 'string'
  )
    throw new Error('临时工资输出选项无效')
  if (!PAPERS.includes(paper)) throw new Error('临时工资打印纸张无效')
  if (!isTemporaryDocument(document)) throw new Error('校聘工资输出内容无效')
  if (reportPeriod !== undefined && !isMonthKey(reportPeriod)) throw new Error('报账月份无效')
  // A blank printer name becomes undefined. Naming a paper is enough to get a normalized layout,
  // and without paper or layout it stays undefined. The report month defaults to the month after
  // the salary month, except for a ledger, which has none unless asked.
  return {
    period,
    version,
    includeEmployer,
    requireCurrent,
    printerName: printerName.trim() || undefined,
    paper,
    layout: given.layout || given.paper ? normalizeReportPrintProfile(given.layout) : undefined,
    document,
    reportPeriod: reportPeriod ?? (document === 'ledger' ? undefined : monthAfter(period)),
  }
}

export function loadTemporaryPayrollOutput(db: Connection, request: OutputOptions) {
  const { period, version } = request
  if (!readTemporaryPayrollUnitContext(db).enabled)
    throw new Error('本单位未启用临时人员，不能生成、导出或打印临时工资。')
  const view = getTemporaryPayrollLedgerView(db, { period, version })
  // Refused before anything is built; only a request with requireCurrent set to false gets past
  // this with an older version.
  assertOutputUsesCurrentVersion(request, view.isCurrent)
  if (!view.rows.length) throw new Error('本版本没有临时人员明细，无法输出')

  const periodId = getTemporaryPayrollVersion(db, period, version).id
  const first = findFirstOutput(db, periodId)
  if (request.requireCurrent && first?.outdated)
    throw new Error('本版本的临时工资输出已过期，请刷新并核实当前版本')
  // Later outputs reuse the first one's stored data, so Excel, PDF and print of one version show
  // the same figures. Only the first output takes its snapshot from the ledger view. Either way
  // the JSON goes through the same parser.
  const json = first?.json ?? JSON.stringify(buildTemporaryPayrollOutputSnapshot(view, now()))
  const snapshot = parseTemporaryPayrollOutputSnapshot(json, period, version)
  // The current version counts as historical too once its month is archived.
  const historical = !view.isCurrent || view.status === 'archived'
  const report = buildTemporaryPayrollReportHtml(snapshot, { ...request, historical })
  // Measured in bytes, not characters: a Chinese character usually takes three in UTF-8, so the
  // limit of 20,971,520 bytes is reached well before that many characters.
  if (Buffer.byteLength(report.html) > LARGEST_DOCUMENT_BYTES)
    throw new Error('临时工资打印内容超过 20MB，无法输出')
  return { request, periodId, historical, existingOutputId: first?.id ?? 0, snapshot, report }
}

export function assertOutputUsesCurrentVersion(
  { requireCurrent }: OutputOptions,
  isCurrent: boolean,
) {
  if (requireCurrent && !isCurrent)
    throw new Error('临时工资已产生新版本，请刷新后再输出；重出历史请明确选择历史版本')
}

export function describeTemporaryOutputResult(
  { request, historical, report }: LoadedOutput,
  outputId: number,
): TemporaryOutputResult {
  const { period, version, includeEmployer } = request
  return { period, version, includeEmployer, outputId, historical, warnings: report.warnings }
}

/**
 * The earliest output of the period row, with the id settling equal times. The three kinds are the
 * formats a record is saved under, accounting packages included, as those are saved as
 * 'ledger-excel'.
 */
function findFirstOutput(db: Connection, periodId: number) {
  return db.get<{ id: number; outdated: number; json: string }>(
    `
    SELECT id, outdated, report_json AS json
    FROM temporary_payroll_outputs
    WHERE period_id = ? AND kind IN ('ledger-excel', 'ledger-pdf', 'ledger-print')
    ORDER BY generated_at, id
    LIMIT 1`,
    [periodId],
  )
}
