/** The rows of the declaration and the tax file, as records of their detail worksheets. */

import { parseNumberLoose } from '../../../shared/money.ts'
import { toTrimmedText, withoutBlanks } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import { amountCell, readFirstSheet, sheetToRowArrays } from './grid.ts'

export type DetailRecord = Record<string, string | number>

/**
 * Tells readRecords how to read one kind of file. Each field under texts or numbers ends up in
 * every record, even when the file has no such column.
 */
interface DetailLayout {
  /** The first row that has all of them is the header row. */
  keyHeaders: string[]
  texts: string[]
  numbers: string[]
  /** The headers of the fields that do not stand under their own name, the preferred one first. */
  headers: Record<string, string[]>
}

/**
 * 应补退费额 needs its entry under headers because normalizing drops brackets together with their
 * content: 应补（退）费额 becomes 应补费额, which the plain field name would not match.
 */
const DECLARATION: DetailLayout = {
  keyHeaders: ['征收品目'],
  texts: names(`
    单位编号 费款所属期起 费款所属期止 费率 征收项目 征收品目 征收子目 数据来源 缴费类型
    主管税务机关 社保经办机构 社保流水号`),
  numbers: names(`
    缴费人数 缴费工资合计 缴费基数 应缴费额 减免金额 应补退费额 抵缴金额 实际应缴纳费额`),
  headers: { 应补退费额: ['应补（退）费额'] },
}

const TAX_FILE: DetailLayout = {
  keyHeaders: ['姓名', '证件号码'],
  texts: names('工号 姓名 证件类型 证件号码 税款所属期起 税款所属期止 所得项目 税率 备注'),
  numbers: names(`
    本期收入 本期费用 本期免税收入 本期基本养老保险费 本期基本医疗保险费 本期失业保险费
    本期住房公积金 本期企业职业年金 本期商业健康保险费 本期税延养老保险费 本期公务交通费用
    本期通讯费用 本期律师办案费用 本期西藏附加减除费用 本期展业成本 本期其他扣除
    累计收入额 累计免税收入 累计减除费用 累计专项扣除 累计子女教育支出扣除 累计继续教育支出扣除
    累计住房贷款利息支出扣除 累计住房租金支出扣除 累计赡养老人支出扣除 累计3岁以下婴幼儿照护
    累计个人养老金 累计其他扣除 累计准予扣除的捐赠
    其他单位累计收入 其他单位累计扣除 其他单位累计减免税额 其他单位累计已缴税额
    累计应纳税所得额 速算扣除数 累计应纳税额 累计减免税额 累计应扣缴税额 已缴税额 应补退税额`),
  headers: {
    本期企业职业年金: ['本期企业（职业）年金', '本期企业职业年金'],
    应补退税额: ['应补（退）税额', '本期应补（退）税额'],
  },
}

export async function readDeclarationDetails(filePath: string): Promise<DetailRecord[]> {
  const records = readRecords(await readFirstSheet(filePath, '社保文件'), DECLARATION)
  if (!records) throw new Error('社保文件缺少"征收品目"表头')
  // Total rows have to go, or their amounts would count a second time beside the rows they add up.
  return records.filter(({ 征收品目 }) => 征收品目 && !String(征收品目).includes('合计'))
}

export async function readTaxDetails(filePath: string): Promise<DetailRecord[]> {
  const records = readRecords(await readFirstSheet(filePath, '个税文件'), TAX_FILE)
  if (!records) throw new Error('个税文件缺少"姓名"或"证件号码"表头')
  // A row stays only if its id number holds at least one digit, which drops blank rows and
  // footers.
  return records.filter(({ 证件号码 }) => /\d/.test(`${证件号码}`))
}

/** Nothing without a header row. */
function readRecords(sheet: WorkbookSheet, layout: DetailLayout): DetailRecord[] | undefined {
  const grid = sheetToRowArrays(sheet)
  const headerRow = grid.findIndex((row) =>
    layout.keyHeaders.every((header) => row.map(normalizeDetailHeader).includes(header)),
  )
  if (headerRow < 0) return undefined
  const headers = grid[headerRow].map(normalizeDetailHeader)

  const fieldReader = (field: string, read: (row: number, column: number) => string | number) => {
    // Keeps the order of preference from the layout. When a header occurs twice, indexOf finds the
    // leftmost column.
    const columns = (layout.headers[field] ?? [field])
      .map((header) => headers.indexOf(normalizeDetailHeader(header)))
      .filter((column) => column >= 0)
    // Decided anew for each row: a blank cell in the preferred column falls through to the next
    // one, but a 0 counts as a value. With no column or only blanks the result is ''.
    return (row: number) =>
      columns.map((column) => read(row, column)).find((value) => value !== '') ?? ''
  }
  const fields = [
    ...layout.texts.map((field) => {
      const text = fieldReader(field, (row, column) => toTrimmedText(grid[row][column]))
      return (row: number) => [field, text(row)]
    }),
    ...layout.numbers.map((field) => {
      const amount = fieldReader(field, (row, column) => amountCell(sheet, row, column))
      // Blanks go before parsing, so a text such as "1, 005" is read as 1005.
      return (row: number) => [field, parseNumberLoose(withoutBlanks(amount(row)))]
    }),
  ]
  // Works on row indexes rather than on sliced rows, since amountCell needs the row's position in
  // the sheet.
  return [...grid.keys()]
    .slice(headerRow + 1)
    .map((row) => Object.fromEntries(fields.map((entryOf) => entryOf(row))))
}

/** What stands in brackets does not count: "缴费基数(元)" is 缴费基数. */
function normalizeDetailHeader(header: string | null) {
  // The first replacement removes the innermost pairs with their content, the second any bracket
  // left over: "费(a(b))" becomes "费a".
  return withoutBlanks(header)
    .replace(/[(（][^()（）]*[)）]/g, '')
    .replace(/[()（）]/g, '')
}

function names(list: string) {
  // The multi-line lists begin with a line break, which without trim would yield an empty first
  // name.
  return list.trim().split(/\s+/)
}
