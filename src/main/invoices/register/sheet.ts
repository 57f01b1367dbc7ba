import { withoutBlanks } from '../../../shared/text.ts'
import { readExternalWorkbook, type Workbook, type WorkbookSheet } from '../../workbooks/index.ts'

/** The columns of an invoice register under every header that names them. */
const REGISTER_COLUMNS = {
  payee_name: ['收款人姓名', '收款人名称', '实际收款人', '收款人', '收款单位'],
  invoice_date: ['开票日期', '发票日期', '开票时间', '发票时间'],
  reimbursement_subject: ['记账科目', '报账科目', '报销科目', '支出科目'],
  pay_amount: ['支付金额', '报销金额', '付款金额', '金额'],
  summary: ['摘要', '用途', '事由'],
  payee_account: ['账号', '收款人账号', '收款账号', '银行账号'],
  payee_bank: ['开户银行', '开户行', '收款银行'],
  remark: ['发票内容备注', '发票备注', '备注'],
  gov_eco_class: ['政府经济分类', '政府经济分类科目'],
  dept_eco_class: ['部门经济分类', '部门经济分类科目'],
  indicator_source: ['指标来源'],
  budget_project: ['预算项目'],
  budget_unit: ['预算单位', '单位名称', '报账单位'],
}
export type RegisterColumn = keyof typeof REGISTER_COLUMNS

const RECOGNISED_BY: RegisterColumn[] = ['payee_name', 'reimbursement_subject', 'pay_amount']
const REGISTER_SHEET_NAME = '发票登记'
const SEARCHED_ROWS = 20

/** Rows and columns count from 0, as in `WorkbookSheet`. */
export interface RegisterSheet {
  sheet: WorkbookSheet
  headerRow: number
  headerMap: Map<RegisterColumn, number>
}

/** Whether a workbook is a list of invoices to reimburse rather than a worksheet's rows. */
export async function shouldRouteToInvoiceWorkbookFile(filePath: string): Promise<boolean> {
  const workbook = await readExternalWorkbook(filePath).catch(() => undefined)
  return workbook !== undefined && shouldRouteToInvoiceWorkbook(workbook)
}

export function shouldRouteToInvoiceWorkbook(workbook: Workbook): boolean {
  const namedColumns = (sheet: WorkbookSheet) =>
    new Set(possibleHeaders(sheet).flatMap(({ headerMap }) => [...headerMap.keys()]))
  return (
    detectInvoiceWorkbookSheet(workbook) !== undefined ||
    sheetsNamedAsRegister(workbook).some((sheet) => namedColumns(sheet).size >= 2)
  )
}

export function detectInvoiceWorkbookSheet(workbook: Workbook): RegisterSheet | undefined {
  const named = sheetsNamedAsRegister(workbook)
  return (named.length ? named : workbook.sheets)
    .flatMap(possibleHeaders)
    .find(({ headerMap }) => RECOGNISED_BY.every((column) => headerMap.has(column)))
}

export function sheetsNamedAsRegister({ sheets }: Workbook): WorkbookSheet[] {
  return sheets.filter((sheet) => withoutBlanks(sheet.name) === REGISTER_SHEET_NAME)
}

/** The header text alone: without notes in brackets, marks and blanks. */
function normalizeInvoiceWorkbookHeader(cell: unknown): string {
  return withoutBlanks(cell)
    .replace(/[（(][^）)]*[）)]/g, '')
    .replace(/[*＊:：]/g, '')
}

/** Each of the first filled rows, read as if it were the header. */
function possibleHeaders(sheet: WorkbookSheet): RegisterSheet[] {
  return [...sheet.rows.entries()]
    .filter(([, cells]) => cells.some((cell) => withoutBlanks(cell) !== ''))
    .slice(0, SEARCHED_ROWS)
    .map(([headerRow, cells]) => {
      const headerMap = new Map<RegisterColumn, number>()
      for (const [index, column] of cells.map(registerColumnOf).entries())
        if (column && !headerMap.has(column)) headerMap.set(column, index)
      return { sheet, headerRow, headerMap }
    })
}

function registerColumnOf(cell: unknown): RegisterColumn | undefined {
  const header = normalizeInvoiceWorkbookHeader(cell)
  if (!header) return undefined
  const columns = Object.entries(REGISTER_COLUMNS) as [RegisterColumn, string[]][]
  const match =
    columns.find(([, names]) => names.includes(header)) ??
    columns.find(([, names]) => names.some((name) => header.startsWith(name)))
  return match?.[0]
}
