/** From a print request to its sheets, and from sheets to a document. */

import { existsSync } from 'node:fs'
import path from 'node:path'
import { ACTIVE_SHEET_NAME } from '../../../shared/payroll/sources/sources.ts'
import { formatPeriodZh, type Period } from '../../../shared/periods.ts'
import type { PrintableSheet, PrintJobRequest } from '../../../shared/print/jobs.ts'
import { normalizeSalaryPaper, type Paper } from '../../../shared/print/kinds.ts'
import { printRecord } from '../../../shared/print/profiles.ts'
import { getDatabase } from '../../app/database/index.ts'
import { assertInsideBusinessRoots } from '../../app/instance/index.ts'
import {
  assertPrintableSize,
  type PrintSheetModel,
  printDocumentHtml,
  renderPrintSheetHtml,
  reportSheetToPrintModel,
  salarySheetLook,
} from '../../print/index.ts'
import { findSheet, readExternalWorkbook } from '../../workbooks/index.ts'
import { buildMonthlySalaryPrintSheets } from './month-sheets.ts'
import {
  taxByIdCardForWorkbook,
  WORKBOOK_SHEET_GROUPS,
  workbookSheetToPrintModel,
} from './workbook-sheets.ts'

/**
 * A sheet ready to be printed or counted. `name` is what it is really called, while `counted`
 * gives the names under which its pages are reported.
 */
export interface JobSheet {
  name: string
  model: PrintSheetModel
  /** How a count of pages names it. */
  counted: { label: string; sheetName: string }
}

/** There is nothing of what was asked for; a count of pages goes on without it. */
export class PrintSourceMissingError extends Error {
  override name = 'PrintSourceMissingError'
}

/**
 * Among the report sheets this one alone is given the look of a salary sheet.
 */
const SCHOOL_HIRE_SHEET = '校聘工资表'

/**
 * The whole way for salary printing: read the month or the workbook, add the report sheets, render
 * each to a section and join the sections into one document.
 */
export async function buildSalaryPrintDocument(request: PrintJobRequest): Promise<string> {
  const { title, sheets } = await readSalarySheets(request)
  return buildSalaryPrintHtml(withExtraSheets(sheets, request), request, title)
}

export function buildSalaryPrintHtml(
  sheets: readonly JobSheet[],
  request: PrintJobRequest,
  title?: string,
): string {
  // Sheets without a visible column render to nothing and drop out here. It is an error only when
  // no section at all is left.
  const sections = sheets.map((sheet) => renderSection(sheet, request)).filter(Boolean)
  if (!sections.length)
    throw new PrintSourceMissingError('没有可打印的内容（公办在职 / 遗补 / 退休房补）')
  return joinSections(sections, request, title)
}

/** Empty when no column is visible. */
export function renderSection({ model, name }: JobSheet, request: PrintJobRequest): string {
  const paper = normalizeSalaryPaper(request.paper)
  return renderPrintSheetHtml(model, paper, name, profilesOf(request))
}

export function joinSections(
  sections: readonly string[],
  request: PrintJobRequest,
  title = '工资表',
): string {
  // Print profiles take precedence: with them the layout is `profiled` and `screenPagination` has
  // no say.
  const fixedLayout = request.screenPagination ? 'screen' : 'fixed'
  const layout = profilesOf(request) ? 'profiled' : fixedLayout
  const paper = normalizeSalaryPaper(request.paper)
  const html = printDocumentHtml(sections, { title, paper, layout })
  // The size is checked on the finished document, since it depends on all sections together.
  assertPrintableSize(html)
  return html
}

/** Report sheets that are printed alone never take the fixed layout. */
export function profilesOf({ printProfiles, extraSheetsOnly }: PrintJobRequest) {
  printRecord(printProfiles, '报表配置')
  // The empty object matters: it is truthy, so `joinSections` chooses the profiled layout even
  // though no profile was given.
  return printProfiles ?? (extraSheetsOnly ? {} : undefined)
}

/** The sheets of the month or of the workbook; none when only report sheets are asked for. */
export async function readSalarySheets(
  request: PrintJobRequest,
): Promise<{ title?: string; sheets: JobSheet[] }> {
  const paper = normalizeSalaryPaper(request.paper)
  if (request.extraSheetsOnly) {
    if (!request.extraSheets?.length) throw new Error('没有可打印的报表内容')
    // No title is returned here, so the default of `joinSections` applies.
    return { sheets: [] }
  }
  return request.integratedPeriod
    ? readMonthSheets(request.integratedPeriod, paper, request.onlySheetCandidates)
    : readWorkbookSheets(request, paper)
}

/**
 * Report sheets follow the salary sheets unless the request puts them in front.
 */
export function withExtraSheets(sheets: readonly JobSheet[], request: PrintJobRequest): JobSheet[] {
  const look = salarySheetLook(normalizeSalaryPaper(request.paper))
  const extras = (request.extraSheets ?? []).map((sheet) =>
    jobSheet(sheet, sheet.name === SCHOOL_HIRE_SHEET ? look : {}),
  )
  return request.extraSheetsBeforeWorkbook ? [...extras, ...sheets] : [...sheets, ...extras]
}

/** The workbook itself, or the first archived copy that is there. */
export function findSalaryWorkbook(request: PrintJobRequest): string | undefined {
  return firstExisting(request.salaryWorkbookPath, request.salaryWorkbookFallbackPaths)
}

export function findTaxWorkbook(request: PrintJobRequest): string | undefined {
  return firstExisting(request.taxWorkbookPath, request.taxWorkbookFallbackPaths)
}

/**
 * Returns the error for the caller to throw; `deed` completes the sentence with what could not be
 * done.
 */
export function missingWorkbook(deed: string, { salaryWorkbookPath }: PrintJobRequest): Error {
  return new Error(`工资表文件不存在，无法${deed}：${salaryWorkbookPath || '未提供路径'}`)
}

async function readMonthSheets(period: Period, paper: Paper, only?: readonly string[]) {
  // An absent or empty list of candidates means all sheets of the month.
  const sheets = buildMonthlySalaryPrintSheets(await getDatabase(), period)
    .filter(({ name }) => !only?.length || only.includes(name))
    .map((sheet) => jobSheet(sheet, salarySheetLook(paper)))
  if (!sheets.length) throw new PrintSourceMissingError('所选月份的这张工资表为空，无需打印')
  return { title: `${formatPeriodZh(period)}工资表`, sheets }
}

async function readWorkbookSheets(request: PrintJobRequest, paper: Paper) {
  const file = findSalaryWorkbook(request)
  if (!file) throw missingWorkbook('打印工资表', request)
  // Each path is checked before its workbook is read. The tax file is optional, and without it the
  // sheets are built with no tax lookup.
  assertInsideBusinessRoots(file, '工资表')
  const taxFile = findTaxWorkbook(request)
  if (taxFile) assertInsideBusinessRoots(taxFile, '个税文件')
  const taxByIdCard = taxFile ? await taxByIdCardForWorkbook(file, taxFile) : undefined
  const workbook = await readExternalWorkbook(file, { cellStyles: true })

  // A request for one sheet becomes a single group of alternative names. Otherwise every standard
  // group is tried, and each gives at most one sheet: the first of its names found in the
  // workbook.
  const only = request.onlySheetCandidates?.length ? request.onlySheetCandidates : undefined
  const sheets = (only ? [only] : WORKBOOK_SHEET_GROUPS).flatMap((names): JobSheet[] => {
    const name = names.find((candidate) => findSheet(workbook, candidate))
    // A sheet that was asked for must exist, whereas a standard group that the workbook lacks is
    // just left out.
    if (!name && only) throw new PrintSourceMissingError('工资表中没有所选工作表')
    const model = name && workbookSheetToPrintModel(workbook, name, { paper, taxByIdCard })
    // Label and sheet name come from the first name of the group, not from the one found, so a
    // count reads the same whichever alternative name the workbook uses.
    const counted = {
      label: names[0] === ACTIVE_SHEET_NAME ? '工资表' : '遗补',
      sheetName: names[0],
    }
    return model ? [{ name, model, counted }] : []
  })
  return { title: `工资表 ${path.basename(file)}`, sheets }
}

function jobSheet(sheet: PrintableSheet, look: Partial<PrintSheetModel>): JobSheet {
  const { name } = sheet
  // `look` is spread last and therefore overrides what the sheet itself brings.
  const model = { ...reportSheetToPrintModel(sheet), ...look }
  return { name, model, counted: { label: name, sheetName: name } }
}

function firstExisting(file?: string, copies?: readonly string[]): string | undefined {
  // The order is the preference: the file itself, then its copies as listed. The type test passes
  // over a path that was not given.
  return [file, ...(copies ?? [])].find((one) => typeof one === 'string' && existsSync(one))
}
