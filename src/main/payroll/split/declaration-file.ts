/** Reads every row of the declaration, with all that the split and the reconciliation need. */

import { parseNumberLoose, roundCents } from '../../../shared/money.ts'
import type { SocialDeclarationRow } from '../../../shared/payroll/split/declaration.ts'
import { parseYearMonth } from '../../../shared/temp-payroll/year-month.ts'
import { toTrimmedText } from '../../../shared/text.ts'
import type { WorkbookSheet } from '../../workbooks/index.ts'
import {
  amountCell,
  findHeaderColumn,
  findHeaderRowContainingAll,
  readAmount,
  readFirstSheet,
  sheetToRowArrays,
} from '../sources/index.ts'

export interface SocialDeclaration {
  rows: SocialDeclarationRow[]
  /** Every month in which a row starts or ends. */
  periods: string[]
  /** The header of the column that the amounts were taken from. */
  amountColumn: string
}

/**
 * Each role lists the spellings of its header that are recognised. For the amount roles the first
 * spelling is also the name given back as `amountColumn`.
 */
const HEADERS = {
  item: ['征收品目', '征收品目名称'],
  project: ['征收项目', '征收项目名称'],
  unitCode: ['单位编号', '单位代码'],
  headcount: ['缴费人数', '人数'],
  chargeType: ['缴费类型'],
  periodStart: ['费款所属期起', '费款所属期开始', '所属期起'],
  periodEnd: ['费款所属期止', '费款所属期终', '所属期止'],
  period: ['费款所属期', '所属期'],
  wage: ['缴费工资合计(元)', '缴费工资合计'],
  base: ['缴费基数(元)', '缴费基数'],
  rate: ['费率'],
  payable: ['应缴费额(元)', '应缴费额'],
  reduction: ['减免金额(元)', '减免金额'],
  supplement: ['应补（退）费额(元)', '应补（退）费额'],
  offset: ['抵缴金额(元)', '抵缴金额'],
  actual: ['实际应缴纳费额(元)', '实际应缴纳费额'],
}

type Role = keyof typeof HEADERS

/** The first of these that the file has says what is to be paid. */
const AMOUNT_ROLES: Role[] = ['supplement', 'actual', 'payable']

export async function readSocialDeclarationWorkbook(filePath: string): Promise<SocialDeclaration> {
  return parseSocialDeclarationRows(await readFirstSheet(filePath, '社保申报文件'))
}

/** A total row is not skipped: it stops the split, so that nothing is counted twice. */
function parseSocialDeclarationRows(sheet: WorkbookSheet): SocialDeclaration {
  const grid = sheetToRowArrays(sheet)
  // The header need not be the first row: titles may stand above it, and it is found by the one
  // heading that no declaration can do without.
  const headerRow = findHeaderRowContainingAll(grid, ['征收品目'])
  if (headerRow < 0) throw new Error('社保申报文件缺少「征收品目」列名行')
  // A role counts as present when its index is 0 or more. Apart from the item heading, only an
  // amount column is required; the lack of any other is not checked here.
  const columns = Object.fromEntries(
    Object.entries(HEADERS).map(([role, names]) => [
      role,
      findHeaderColumn(grid[headerRow], names),
    ]),
  ) as Record<Role, number>
  // The order of the roles decides, not the order of the columns in the file, so `payable` is used
  // only when neither `supplement` nor `actual` is there.
  const amountRole = AMOUNT_ROLES.find((role) => columns[role] >= 0)
  if (!amountRole) throw new Error('社保申报文件缺少可识别的征收品目或金额列')

  // The whole grid is walked, and not a slice below the header, because `row` is also used to look
  // up cells in the sheet and has to stay its row index.
  const rows = grid.flatMap((cells, row): SocialDeclarationRow[] => {
    const textOf = (role: Role) => toTrimmedText(cells[columns[role]])
    const numberOf = (role: Role) =>
      roundCents(parseNumberLoose(amountCell(sheet, row, columns[role])))
    // The separate start and end columns come first; if one is absent or unreadable, the joint
    // period column fills in for it.
    const monthOf = (role: Role) => parseYearMonth(textOf(role)) || parseYearMonth(textOf('period'))
    // Rows up to the header and rows without an item, such as blank lines, give nothing.
    if (row <= headerRow || !textOf('item')) return []
    // `rowIndex` counts from 1, as a spreadsheet shows it: with one title row and then the header,
    // the first data row is 3. `amount` comes from the chosen column, while the single amount
    // columns are kept beside it.
    return [
      {
        rowIndex: row + 1,
        sourceSheet: sheet.name,
        unitCode: textOf('unitCode'),
        periodStart: monthOf('periodStart'),
        periodEnd: monthOf('periodEnd'),
        headcount: Math.round(numberOf('headcount')),
        chargeType: textOf('chargeType'),
        projectName: textOf('project'),
        itemName: textOf('item'),
        amount: roundCents(readAmount(sheet, row, columns[amountRole])),
        contributionWage: numberOf('wage'),
        contributionBase: numberOf('base'),
        rate: parseRate(textOf('rate')),
        payableAmount: numberOf('payable'),
        reductionAmount: numberOf('reduction'),
        supplementAmount: numberOf('supplement'),
        offsetAmount: numberOf('offset'),
        actualAmount: numberOf('actual'),
      },
    ]
  })
  // Start and end are mostly the same month, so the set removes repeats, and months that could not
  // be read are dropped before sorting.
  const months = new Set(rows.flatMap(({ periodStart, periodEnd }) => [periodStart, periodEnd]))
  return { rows, periods: [...months].filter(Boolean).sort(), amountColumn: HEADERS[amountRole][0] }
}

function parseRate(text: string) {
  // Rates come as a percentage or as a fraction: "8%" becomes 0.08, and "0.08" stays as it is.
  return text.endsWith('%') ? parseNumberLoose(text.slice(0, -1)) / 100 : parseNumberLoose(text)
}
