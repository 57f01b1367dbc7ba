import {
  comparePeriods,
  formatPeriodZh,
  type Period,
  periodOfDate,
} from '../../../shared/periods.ts'
import type { DownloadedWorkbookKind } from '../../../shared/portal/downloads.ts'
import { messageOf, withoutBlanks } from '../../../shared/text.ts'
import { now } from '../../app/clock.ts'
import {
  findSheet,
  readExternalWorkbook,
  type Workbook,
  type WorkbookSheet,
} from '../../workbooks/index.ts'
import { detectImportWorksheet } from '../../worksheets/import/index.ts'

interface DownloadedWorkbookClassification {
  kind: DownloadedWorkbookKind
  reason: string
  period?: Period
}

/** A header row holds one name out of each of these lists. */
type Headers = readonly (readonly string[])[]

const BUDGET_PERSONNEL_SHEETS = [
  '行政在职在编人员信息情况表',
  '事业在职在编人员信息情况表',
  '行政离退休人员信息情况表',
  '事业退休人员信息情况表',
  '其他人员表',
]
const HOUSING_ACCOUNT_HEADERS: Headers = [
  ['证件号码', '身份证号', '身份证'],
  ['个人账号'],
  ['个人缴存基数', '缴存基数'],
]
const SALARY_DETAIL_HEADERS: Headers = [
  ['单位编码'],
  ['单位名称'],
  ['工资类别名称'],
  ['业务年度'],
  ['月份'],
  ['姓名'],
  ['证件号码'],
  ['工资批次编码', '工资批次名称'],
  ['岗位工资', '薪级工资', '住房补贴', '实发工资合计', '实发合计', '应发工资'],
]

/** Tells by its content what a workbook is. */
export async function classifyDownloadedWorkbook(
  file: string,
): Promise<DownloadedWorkbookClassification> {
  let workbook: Workbook
  try {
    workbook = await readExternalWorkbook(file)
  } catch (error) {
    return unknown(`工作簿无法读取：${messageOf(error)}`)
  }
  if (isBudgetPersonnelWorkbook(workbook))
    return { kind: 'budget-personnel', reason: '识别到预算人员信息五张固定业务表及证件/姓名表头' }
  if (isHousingAccountWorkbook(workbook))
    return {
      kind: 'housing-account',
      reason: '识别到公积金个人信息表（证件号码/个人账号/个人缴存基数）',
    }
  return classifySalaryDetail(workbook) ?? classifyByImportHeaders(file)
}

function unknown(reason: string): DownloadedWorkbookClassification {
  return { kind: 'unknown', reason }
}

function isBudgetPersonnelWorkbook(workbook: Workbook): boolean {
  return BUDGET_PERSONNEL_SHEETS.every((name) => {
    const head = findSheet(workbook, name)?.rows.slice(0, 16).flat().map(withoutBlanks).join('|')
    return head?.includes('姓名') && /证件号码|身份证/.test(head)
  })
}

function isHousingAccountWorkbook({ sheets }: Workbook): boolean {
  const plain = (cell: unknown) => withoutBlanks(cell).replace(/[（）()]/g, '')
  return sheets.some(({ rows }) =>
    rows.slice(0, 30).some((row) => hasHeaders(row.map(plain), HOUSING_ACCOUNT_HEADERS)),
  )
}

function hasHeaders(cells: readonly string[], headers: Headers): boolean {
  return headers.every((names) => names.some((name) => cells.includes(name)))
}

/** Nothing when no sheet has the headers of the portal's salary detail. */
function classifySalaryDetail({ sheets }: Workbook): DownloadedWorkbookClassification | undefined {
  const details = sheets.map(readPersonPeriods).filter((periods) => periods !== undefined)
  if (!details.length) return undefined
  if (!details.flat().length) return unknown('识别到工资明细表头，但没有有效人员数据')

  const periods = new Map(
    details
      .flat()
      .filter(({ year, month }) => Number.isFinite(year) && year !== 0 && month >= 1 && month <= 12)
      .map((period) => [`${period.year}-${period.month}`, period]),
  )
  const [period] = periods.values()
  if (!period) return unknown('工资明细人员行缺少有效业务期间')
  if (periods.size > 1)
    return unknown(`工资明细包含多个业务期间：${[...periods.keys()].join('、')}`)
  return {
    kind: comparePeriods(period, periodOfDate(now())) < 0 ? 'history-salary' : 'salary-current',
    reason: `识别到一体化工资明细表头，业务期间为 ${formatPeriodZh(period)}`,
    period,
  }
}

/** Year and month of each person as they stand, valid or not. */
function readPersonPeriods({ rows }: WorkbookSheet): Period[] | undefined {
  const head = rows.slice(0, 20).map((row) => row.map(withoutBlanks))
  const headerRow = head.findIndex((cells) => hasHeaders(cells, SALARY_DETAIL_HEADERS))
  if (headerRow < 0) return undefined
  const cell = (row: unknown[], header: string) =>
    withoutBlanks(row[head[headerRow].indexOf(header)])
  return rows
    .slice(headerRow + 1)
    .filter((row) => cell(row, '姓名') && cell(row, '证件号码'))
    .map((row) => ({ year: Number(cell(row, '业务年度')), month: Number(cell(row, '月份')) }))
}

async function classifyByImportHeaders(file: string): Promise<DownloadedWorkbookClassification> {
  const { worksheet, reason } = await detectImportWorksheet(file)
  return worksheet
    ? { kind: 'worksheet-import', reason: `按工作表表头识别为“${worksheet.name}”` }
    : unknown(`未识别为预算、工资或已知导入表：${reason || '表头结构不匹配'}`)
}
