/*
 * Tells what kinds of list a workbook may be from its sheet names, header texts and cells, not
 * from its file name. A call describes the file first and answers from the cache while size and
 * modification time are unchanged; otherwise it parses the top of the workbook and runs all tests
 * on it. The tests are independent of one another, so one workbook can pass several of them, and
 * the choice is the caller's. A file that is missing or cannot be read gives facts that are all
 * false instead of an error.
 */
import path from 'node:path'
import { findSalaryBriefHeaderRow } from '../../shared/adjustments/corrections/brief-sheet.ts'
import { isIdCard18 } from '../../shared/identity.ts'
import {
  DECLARATION_AMOUNT_HEADERS,
  DECLARATION_ITEM_HEADERS,
  DECLARATION_PERIOD_HEADERS,
  TAX_AMOUNT_HEADERS,
  TAX_PERIOD_HEADERS,
  TAX_PERSON_HEADERS,
} from '../../shared/payroll/sources/source-headers.ts'
import { ACTIVE_SHEET_NAME } from '../../shared/payroll/sources/sources.ts'
import { messageOf, normalizeHeaderText } from '../../shared/text.ts'
import { readExternalWorkbook, type Workbook, type WorkbookSheet } from '../workbooks/index.ts'
import { describeFile, pathKey } from './files.ts'

export interface WorkbookDetectionFacts {
  isHousingBaseAdjustment: boolean
  looksLikeSalary: boolean
  /** The salary sheet is not the first, by which a worksheet's own file is told. */
  hasSheetBeforeSalary: boolean
  looksLikeSocial: boolean
  looksLikeTax: boolean
  looksLikeTemporaryPayroll: boolean
  looksLikeSalaryBrief: boolean
  looksLikePersonnelDetail: boolean
  /**
   * The broadest sign: a name header and an ID card number somewhere in the same sheet, with no
   * demand on their rows or columns.
   */
  namesPeople: boolean
}

/** Each group names one thing in all the ways in which exports head it. */
type HeaderGroups = readonly (readonly string[])[]

/**
 * Three groups, so one row needs an item, an amount and a period header. For the period, a start
 * column or a single period column will do.
 */
const SOCIAL_HEADERS: HeaderGroups = [
  DECLARATION_ITEM_HEADERS.flat(),
  DECLARATION_AMOUNT_HEADERS,
  [...DECLARATION_PERIOD_HEADERS.start, ...DECLARATION_PERIOD_HEADERS.single],
]
/**
 * The person headers are spread into groups of their own and so are all required, while amount and
 * period need just one of their names.
 */
const TAX_HEADERS: HeaderGroups = [
  ...each(...TAX_PERSON_HEADERS),
  TAX_AMOUNT_HEADERS,
  [...TAX_PERIOD_HEADERS.start, ...TAX_PERIOD_HEADERS.single],
]
const HOUSING_HEADERS = each(
  ...['证件号码', '姓名', '调整前缴存基数', '调整后缴存基数', '调整后单位月缴存额'],
  ...['调整后个人月缴存额', '调整后月缴存额', '调整后住房补贴月缴存额', '个人账号'],
)
const TEMPORARY_PAYROLL_HEADERS = each('姓名', '证件号码', '养老个人', '养老单位')
const PERSONNEL_DETAIL_HEADERS = each('证件号码', '待遇类别', '待遇标准', '费款所属期')
/**
 * Not in groups, because these are counted: four of the five are enough, and they may stand in
 * different rows.
 */
const SALARY_HEADERS = ['身份证号', '姓名', '岗位工资', '薪级工资', '实发工资合计']

/**
 * Keeps the promise and not its result, so that a second caller during a read waits for the same
 * one.
 */
const cache = new Map<string, { signature: string; facts: Promise<WorkbookDetectionFacts> }>()

/** What a workbook looks like by its content; read again only when the file has changed. */
export async function readWorkbookDetectionFacts(
  filePath: string,
): Promise<WorkbookDetectionFacts> {
  const key = pathKey(filePath)
  const file = await describeFile(filePath)
  if (!file) {
    cache.delete(key)
    return factsOf({ sheets: [] })
  }
  const known = cache.get(key)
  if (known?.signature === file.signature) return known.facts

  const facts = readExternalWorkbook(filePath, { sheetRows: 80 }).then(factsOf, (error) => {
    console.log(
      `[import-watcher] 无法读取工作簿用于识别：${path.basename(filePath)}，${messageOf(error)}`,
    )
    // Runs after the entry has been set below, as a rejection is handled later. A file that was
    // locked for a moment is thus read again at the next call, though its signature is the same.
    cache.delete(key)
    return factsOf({ sheets: [] })
  })
  cache.set(key, { signature: file.signature, facts })
  return facts
}

/** Forgets every file that is not among these. */
export function pruneDetectionCache(filePaths: readonly string[]) {
  // The paths must take the same form as the cache keys, or a path in other letter case would lose
  // its entry.
  const present = new Set(filePaths.map(pathKey))
  for (const key of cache.keys()) if (!present.has(key)) cache.delete(key)
}

function factsOf({ sheets }: Workbook): WorkbookDetectionFacts {
  const some = (test: (rows: string[][], sheet: WorkbookSheet) => boolean) =>
    sheets.some((sheet) => test(headerTexts(sheet), sheet))
  return {
    isHousingBaseAdjustment: some(
      (rows) =>
        mentions(rows.slice(0, 6), '缴存基数调整列表') && hasHeaderRow(rows, HOUSING_HEADERS),
    ),
    looksLikeSalary: some(looksLikeSalary),
    hasSheetBeforeSalary: some(
      (rows, sheet) => sheet !== sheets[0] && looksLikeSalary(rows, sheet),
    ),
    looksLikeSocial: some((rows) => hasHeaderRow(rows, SOCIAL_HEADERS)),
    looksLikeTax: some((rows) => hasHeaderRow(rows, TAX_HEADERS)),
    looksLikeTemporaryPayroll: some((rows) =>
      hasHeaderRow(rows.slice(0, 15), TEMPORARY_PAYROLL_HEADERS),
    ),
    looksLikeSalaryBrief: some((_, sheet) => findSalaryBriefHeaderRow(sheet.rows) >= 0),
    looksLikePersonnelDetail: some((rows) =>
      hasHeaderRow(rows.slice(0, 10), PERSONNEL_DETAIL_HEADERS),
    ),
    namesPeople: some((rows) => mentions(rows, '姓名') && rows.some((row) => row.some(isIdCard18))),
  }
}

function looksLikeSalary(rows: string[][], sheet: WorkbookSheet): boolean {
  // The whole name has to match once normalised; a sheet whose name merely contains the expected
  // one does not count.
  if (normalizeHeaderText(sheet.name) !== ACTIVE_SHEET_NAME) return false
  const top = rows.slice(0, 12)
  return (
    SALARY_HEADERS.filter((header) => mentions(top, header)).length >= 4 &&
    sheet.rows.some((row) => row.some(isIdCard18))
  )
}

function headerTexts(sheet: WorkbookSheet): string[][] {
  return sheet.rows.map((row) => row.map((cell) => normalizeHeaderText(cell ?? '')))
}

function mentions(rows: string[][], text: string): boolean {
  // A part of the cell is enough here: 姓名 is also found in 职工姓名. hasHeaderRow, in contrast,
  // compares whole cells.
  return rows.some((row) => row.some((cell) => cell.includes(text)))
}

/** Whether some row has a header of every group. */
function hasHeaderRow(rows: string[][], groups: HeaderGroups): boolean {
  // The cells were normalised before, so the names have to be as well, or some could never be
  // equal.
  const wanted = groups.map((names) => names.map(normalizeHeaderText))
  return rows.some((row) => wanted.every((names) => names.some((name) => row.includes(name))))
}

/**
 * Makes every name a requirement: each('姓名', '养老个人') gives [['姓名'], ['养老个人']], two groups with one
 * choice each.
 */
function each(...names: string[]): HeaderGroups {
  return names.map((name) => [name])
}
