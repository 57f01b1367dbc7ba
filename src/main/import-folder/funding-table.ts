/*
 * Finds the personnel funding table among the workbooks of a folder and turns it into one record
 * per unit with numeric amounts. Each workbook is first read in part, to find the header row and
 * the place of every column; only the best match is read in full, by the layout found. It is then
 * moved into a subfolder, unless the caller declines, and so is not found again by the next
 * search. Most failures on the way end as a missing layout, a missing new path or a result with a
 * message.
 */
import { mkdir, rename } from 'node:fs/promises'
import path from 'node:path'
import type {
  FundingKey,
  FundingTableUnitRow,
  PersonnelExpensePlanPrefill,
} from '../../shared/import-folder/personnel-funding.ts'
import { messageOf, toTrimmedText } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { readExternalWorkbook } from '../workbooks/index.ts'
import { listWatchFolderWorkbooks, newestFirst } from './files.ts'

/** The amount columns under every header that names them; the first nine must be there. */
const FUNDING_TABLE_COLUMNS: [FundingKey, ...string[]][] = [
  ['baseSalary', '基本工资'],
  ['allowance', '津贴补贴'],
  ['performance', '绩效工资'],
  ['rentSubsidy', '提租补贴'],
  ['pension', '养老保险'],
  ['medical', '医疗保险'],
  ['otherInsurance', '其他社会保险', '其他社会保障'],
  ['annuity', '职业年金'],
  ['housingFund', '住房公积金'],
  ['contractTeacher', '合同教师'],
  ['survivorSubsidy', '遗属补助'],
  ['retiredRentSubsidy', '退休人员提租补贴', '退休提租补贴'],
]
/**
 * Rests on the order of the list above: a new column put among the first nine would become
 * required and push 住房公积金 out of the check.
 */
const FUNDING_TABLE_REQUIRED_COLUMNS = FUNDING_TABLE_COLUMNS.slice(0, 9)
const SEARCHED_ROWS = 20

/** Rows and columns count from 0. */
export interface FundingTableLayout {
  headerRowIndex: number
  /**
   * Left out, rather than -1, when the table has no such column.
   */
  budgetCodeCol?: number
  unitNameCol: number
  amountCols: Map<FundingKey, number>
  /** How many amount columns there are. */
  score: number
}

/** Recognises the personnel funding check table by its header row; nothing for any other file. */
export async function detectPersonnelFundingTableLayout(
  filePath: string,
): Promise<FundingTableLayout | undefined> {
  // A workbook that cannot be read counts as no table, so that it does not end the search through
  // the others.
  const workbook = await readExternalWorkbook(filePath, { sheetRows: 30 }).catch(() => undefined)
  const layouts = (workbook?.sheets[0]?.rows ?? [])
    .slice(0, SEARCHED_ROWS)
    .flatMap((row, index) => layoutOf(row, index) ?? [])
  // Sorting is stable, so of two rows with the same score the upper one is taken as the header.
  return layouts.sort((a, b) => b.score - a.score)[0]
}

async function readPersonnelFundingRows(
  filePath: string,
  layout: FundingTableLayout,
): Promise<FundingTableUnitRow[]> {
  // Read anew without a limit, as the detection asked for the top rows alone. The layout must come
  // from this same file and fits its first sheet.
  const { sheets } = await readExternalWorkbook(filePath)
  return sheets[0].rows.slice(layout.headerRowIndex + 1).flatMap((row) => {
    const unitName = toTrimmedText(row[layout.unitNameCol])
    // An array has nothing at -1, so without a code column this reads undefined and not some other
    // column.
    const budgetCode = toTrimmedText(row[layout.budgetCodeCol ?? -1])
    // Either a name or a code keeps a row; one with neither is dropped, whatever amounts it has.
    if (!unitName && !budgetCode) return []
    const amounts = [...layout.amountCols].map(([key, column]) => [
      key,
      parseFundingAmount(row[column]),
    ])
    // Optional columns that the table lacks are absent from the amounts, not 0.
    return { ...(budgetCode && { budgetCode }), unitName, amounts: Object.fromEntries(amounts) }
  })
}

/** Reads the most complete table of the folder, of equal ones the newest; never fails. */
export async function readPersonnelFundingTableFromFolder(
  folder: string,
  options?: { archive?: boolean } | null,
): Promise<PersonnelExpensePlanPrefill> {
  // The order by date has to come first: the later sort by score keeps it among equals, and
  // Promise.all answers in the order of the files.
  const files = newestFirst(await listWatchFolderWorkbooks(folder, ['.xlsx', '.xls']))
  const tables = await Promise.all(
    files.map(async (file) => {
      const layout = await detectPersonnelFundingTableLayout(file.path)
      return layout ? [{ filePath: file.path, layout }] : []
    }),
  )
  // Completeness goes before age: an older table with 11 amount columns beats a newer one with 9.
  const [table] = tables.flat().sort((a, b) => b.layout.score - a.layout.score)
  if (!table) return { ok: false, rows: [], message: '监控文件夹未找到必备列完整的人员经费核对表' }

  const { filePath, layout } = table
  const fileName = path.basename(filePath)
  try {
    // Read before the move, so that a table that fails here stays in the folder.
    const rows = await readPersonnelFundingRows(filePath, layout)
    const archivedPath =
      (options?.archive ?? true) ? await archiveFundingTableFile(folder, filePath) : undefined
    const found = rows.length ? `读取 ${rows.length} 个单位` : '人员经费核对表中没有读到单位数据'
    const message = archivedPath ? `${found}，源文件已归档` : found
    return { ok: true, filePath: archivedPath ?? filePath, fileName, rows, message }
  } catch (error) {
    return { ok: false, filePath, fileName, rows: [], message: messageOf(error) }
  }
}

/** Answers where the file lies now; nothing when it had to stay. */
async function archiveFundingTableFile(
  folder: string,
  filePath: string,
): Promise<string | undefined> {
  const { name, ext } = path.parse(filePath)
  // The time keeps apart two files of one name: 核对表.xlsx becomes 核对表_人员经费_1700000000000.xlsx when
  // the clock gives that number.
  const target = path.join(folder, '已导入', `${name}_人员经费_${now().getTime()}${ext}`)
  try {
    await mkdir(path.dirname(guardDevIsolatedPath(target)), { recursive: true })
    await rename(guardDevIsolatedPath(filePath), target)
    return target
  } catch {
    // The rows have been read by now, so a failed move does not spoil the result; the caller goes
    // on with the old path.
    return undefined
  }
}

function layoutOf(
  row: readonly (string | null)[],
  headerRowIndex: number,
): FundingTableLayout | undefined {
  const headers = row.map(normalizeFundingHeader)
  const unitNameCol = headers.findIndex((header) => header.includes('预算单位'))
  const amountCols = new Map<FundingKey, number>()
  for (const [key, ...names] of FUNDING_TABLE_COLUMNS) {
    // The whole header must match, or 提租补贴 would also be found in 退休人员提租补贴. Where a header stands
    // twice, the left column counts.
    const column = headers.findIndex((header) => names.includes(header))
    if (column >= 0) amountCols.set(key, column)
  }
  if (unitNameCol < 0 || !FUNDING_TABLE_REQUIRED_COLUMNS.every(([key]) => amountCols.has(key)))
    return undefined
  const budgetCodeCol = headers.findIndex((header) => header.includes('预算代码'))
  return {
    headerRowIndex,
    unitNameCol,
    amountCols,
    score: amountCols.size,
    ...(budgetCodeCol >= 0 && { budgetCodeCol }),
  }
}

function normalizeFundingHeader(cell: string | null): string {
  // Removes the brackets but keeps what is in them: 养老保险（单位） becomes 养老保险单位, which names no amount
  // column.
  return (cell ?? '').replace(/[\s()（）]+/g, '')
}

function parseFundingAmount(cell: string | null | undefined): number {
  // ￥1,234.50 gives 1234.5. An empty cell gives 0, and so does a text such as 无, so no NaN gets
  // into the amounts.
  const amount = Number((cell ?? '').replace(/[,\s￥¥]+/g, ''))
  return Number.isFinite(amount) ? amount : 0
}
