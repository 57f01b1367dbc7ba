/** Counting takes seconds, so the counts of an unchanged workbook are kept, also over a restart. */

import { statSync } from 'node:fs'
import type { PrintJobRequest, PrintPageSummary } from '../../../shared/print/jobs.ts'
import { REPORT_PRINT_KINDS } from '../../../shared/print/kinds.ts'
import { profileOfKind } from '../../../shared/print/profiles.ts'
import { getDatabase, transact } from '../../app/database/index.ts'
import { sha256Hex } from '../../app/digests.ts'
import { writeLog } from '../../app/log/index.ts'
import { readJsonSetting, writeJsonSetting } from '../../app/settings/index.ts'
import { profilesOf } from './documents.ts'
import { countSalaryPrintPages } from './page-counts.ts'

/** A change of the layout rules needs a new text here, which retires all stored counts. */
const LAYOUT_RULE = 'v11-header-by-name'
const STORED_PREFIX = 'print-page-summary:'
const LOG_SCOPE = 'perf:print-page-cache'

/** Finished and running counts; a failed one is taken out. */
const summaries = new Map<string, Promise<PrintPageSummary>>()

export async function getCachedSalaryPrintPageSummary(
  request: PrintJobRequest,
): Promise<PrintPageSummary> {
  const key = printPageCacheKey(request)
  if (!key) return countSalaryPrintPages(request)
  let summary = summaries.get(key)
  if (!summary) {
    summary = readOrCount(STORED_PREFIX + key, request)
    summaries.set(key, summary)
    summary.catch(() => summaries.delete(key))
  }
  return summary
}

/** Whoever needs the count later meets the same failure and tells of it. */
export function prewarmSalaryPrintSummary(request: PrintJobRequest) {
  getCachedSalaryPrintPageSummary(request).catch(() => {})
}

/** None where a change would go unnoticed: the salary tables and installed fonts have no stamp. */
function printPageCacheKey(request: PrintJobRequest): string | undefined {
  const source = stampOf(request.salaryWorkbookPath)
  if (request.integratedPeriod || !source || source[1] === 'missing') return undefined
  const given = profilesOf(request)
  const profiles =
    given && REPORT_PRINT_KINDS.map((kind) => [kind, profileOfKind(given, kind)] as const)
  if (profiles?.some(([, { fontFamily }]) => fontFamily)) return undefined

  const inputs = JSON.stringify({
    rule: LAYOUT_RULE,
    paper: request.paper ?? '',
    source,
    salaryFallbacks: request.salaryWorkbookFallbackPaths?.map(stampOf) ?? [],
    tax: stampOf(request.taxWorkbookPath),
    taxFallbacks: request.taxWorkbookFallbackPaths?.map(stampOf) ?? [],
    profiles: profiles ?? null,
    onlySheetCandidates: request.onlySheetCandidates ?? null,
    extraSheets: request.extraSheets ?? [],
    extraSheetsOnly: request.extraSheetsOnly ?? false,
    extraSheetsBeforeWorkbook: request.extraSheetsBeforeWorkbook ?? false,
  })
  return `${LAYOUT_RULE}|${sha256Hex(inputs)}`
}

function stampOf(file?: string) {
  if (!file) return null
  try {
    const { size, mtimeMs } = statSync(file)
    return [file, size, mtimeMs]
  } catch {
    return [file, 'missing']
  }
}

async function readOrCount(settingKey: string, request: PrintJobRequest) {
  const stored = await readStored(settingKey).catch(() => undefined)
  if (stored) return stored
  const startedAt = performance.now()
  const summary = await countSalaryPrintPages(request)
  const tookMs = Math.round(performance.now() - startedAt)
  writeLog('info', LOG_SCOPE, `HTML 统计工资表页数耗时 ${tookMs}ms（缓存未命中，已落库）`)
  try {
    await transact((db) => writeJsonSetting(db, settingKey, summary))
  } catch (error) {
    writeLog('warn', LOG_SCOPE, '写持久缓存失败', error)
  }
  return summary
}

async function readStored(settingKey: string): Promise<PrintPageSummary | undefined> {
  const { items, totalPages } = readJsonSetting(await getDatabase(), settingKey) ?? {}
  return Array.isArray(items) && typeof totalPages === 'number' ? { items, totalPages } : undefined
}
