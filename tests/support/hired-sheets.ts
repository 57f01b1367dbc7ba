/** School-hired payrolls as schools make them by hand; the same seed gives the same sheet. */

import { utils, type WorkSheet } from '@e965/xlsx'
import { Dice } from './random-sync/dice.ts'
import { inventIdCard } from './school.ts'
import type { Cell } from './workbooks.ts'

export interface HandMadeSheet {
  sheet: WorkSheet
  /** The month has been imported from it before; the corrected sheet lacks one of its columns. */
  earlier?: WorkSheet
  /** How the sheet calls the net pay; empty where it states none. */
  netPayHeader: string
  people: HandMadePerson[]
  /** The last total leaves somebody out, whose row is hidden. */
  hidesSomebody: boolean
}

/**
 * The expected reading of one row. It is worked out from the same columns that are laid out in the
 * sheet, so the two cannot drift apart.
 */
interface HandMadePerson {
  name: string
  /** All pay less all deductions, whatever their columns are called. */
  net: number
  /** What stands under names that the program does not know. */
  unknown: { header: string; amount: number }[]
  /** What the month has from the earlier sheet alone. */
  kept: { header: string; amount: number }[]
}

/**
 * A column before it is laid out. `label` is the plain name and `header` the way the sheet spells
 * it, so comparisons between columns go by `label`.
 */
interface Column {
  group: string
  label: string
  header: string
  /** One for each person. */
  cells: Cell[]
  /**
   * False for names that the program does not know, and for the second of two columns with one
   * name.
   */
  isKnown: boolean
}

/**
 * `sign` says how a column enters net pay: added, deducted, or left out with 0 because the
 * employer bears it. The keys also serve as the group titles in a two-row header.
 */
const GROUPS = {
  应发项目: {
    sign: 1,
    known: ['基本工资', '津贴补贴', '绩效工资', '加班延时补助', '其他工资', '补发工资'],
    unknown: ['课时费', '班主任津贴', '交通补助', '餐补', '值班费', '全勤奖', '代课', '工龄工资'],
  },
  个人代扣: {
    sign: -1,
    known: ['养老个人', '基本医疗个人', '失业个人', '公积金个人', '个税', '考勤扣款', '其他扣款'],
    unknown: ['水电费', '伙食费', '工会会费', '养老保险', '迟到扣款', '房租'],
  },
  单位承担: { sign: 0, known: ['养老单位', '基本医疗单位', '工伤单位'], unknown: ['单位社保'] },
}
/** No pay by its name, or a sum. */
const IDLE: [header: string, cell: (net: number) => Cell][] = [
  ['出勤天数', () => 22],
  ['课时数', () => 16],
  ['联系电话', () => 13900000000],
  ['工资卡', () => '6200009900000000001'],
  ['微信', () => 13900000000],
  ['课时标准（元/节）', () => 50],
  ['入职时间', () => ({ t: 'n', v: 45170, z: 'yyyy/m/d' })],
  ['工龄', () => 3],
  ['所带年级', () => 4],
  ['请假天数', () => 1.5],
  ['应发工资', (net) => net + 100],
  ['税前工资', (net) => net + 10],
  ['日工资', () => 120],
  ['签名', () => null],
]
/**
 * Two of the eight entries are empty, so that some sheets state no net pay and get no such column.
 */
const NET_PAY = ['', '', '实发工资', '实发合计', '实发金额', '实发数', '本月实发', '实 发（元）']
const AFTER_INSURANCE = ['本月实发数', '扣五险后个税前金额']
const TOTALS = ['合计', '合 计', '合计：', '总计', '共计', '本页小计', '合计（2人）', '汇总']
const TITLES = ['2025年1月临时人员工资表', '1月份临时人员工资表', '临时人员工资表']
/** In the month after. */
const DAYS_OF_MAKING: Cell[][] = [
  ['制表日期：2025年2月8日'],
  ['单位名称：澄阜实验小学  填报时间：2025.2.8'],
  ['填表人：李四 2025-02-08'],
  ['发放日期', null, { t: 'n', v: 45696, z: 'm"月"d"日"' }],
]
const FOOTERS = [
  '制表人：李四',
  '审核：',
  '校长签字',
  '以下空白',
  '2025年2月8日',
  '注：课时费按实际节数计算。',
]

/**
 * Every choice comes from one `Dice`, so the order of the calls is part of the result: adding,
 * removing or moving one changes what later choices a seed gives.
 */
export function inventHandMadeSheet(seed: number): HandMadeSheet {
  const dice = new Dice(seed)
  const size = 1 + dice.below(5)
  // Such a sheet states an amount before tax instead of net pay. Its unknown odds are 0, so
  // `inventItems` gives it neither unknown nor repeated columns.
  const isPaidAfterInsurance = dice.below(6) === 0
  const netPayHeader = isPaidAfterInsurance ? '' : dice.pick(NET_PAY)
  const allItems = inventItems(dice, size, isPaidAfterInsurance ? 0 : 3)
  // Only a stated net pay tells what the sheet no longer means.
  const dropped = netPayHeader && dice.below(3) === 0 ? findDroppable(allItems) : undefined
  // The dropped column is gone before the people are invented, so their net pay does not include
  // it; its amounts survive in `kept`.
  const items = allItems.filter((item) => item !== dropped)
  const people = Array.from({ length: size }, (_, at) => inventPerson(dice, items, at, dropped))
  const nets = people.map(({ net }) => net)
  const columns = [...items]
  if (netPayHeader) columns.push(plainColumn(netPayHeader, nets))
  if (isPaidAfterInsurance) {
    // Adds back what is deducted after insurance. With a net of 2400, 个税 of 20.50 and 考勤扣款 of 21,
    // the column states 2441.50.
    const beforeTax = people.map(({ net }, at) =>
      sum([net, ...items.filter(isTakenOffLater).map(({ cells }) => Number(cells[at]))]),
    )
    columns.push(plainColumn(dice.pick(AFTER_INSURANCE), beforeTax))
    columns.push(plainColumn('本月实发数已扣公积金', Array(size).fill('是')))
  }
  // An idle column may land anywhere, even between two columns of one group, whose title is then
  // written once for each part.
  for (const [header, cell] of IDLE)
    if (dice.below(5) === 0)
      columns.splice(dice.below(columns.length + 1), 0, plainColumn(header, nets.map(cell)))

  // A lone person cannot be hidden, because the total would then cover nobody.
  const hidesSomebody = size > 1 && dice.below(5) === 0
  const sheet = layOut(dice, people, columns, hidesSomebody)
  // The earlier sheet has the same people and all items, the dropped one included, but neither net
  // pay nor idle columns. Its layout is thrown anew and may differ.
  const earlier = dropped && layOut(dice, people, allItems, false)
  return { sheet, earlier, netPayHeader, people, hidesSomebody }
}

/**
 * Picks the last known column whose loss changes net pay. Employer's shares do not count towards
 * it, and a label that occurs twice would still stand in the corrected sheet. Undefined when no
 * column qualifies.
 */
function findDroppable(items: readonly Column[]): Column | undefined {
  const isOnlyOne = ({ label }: Column) => items.filter((one) => one.label === label).length === 1
  return items.findLast(
    (item) =>
      item.isKnown && item.group !== '单位承担' && item.label !== '基本工资' && isOnlyOne(item),
  )
}

/** Tax and further deductions come off the amount after insurance. */
function isTakenOffLater({ header }: Column) {
  // Tests the spelled header. That works because a line break comes after the second character and
  // so splits neither 扣款 in 考勤扣款 nor the single 税.
  return /税|扣款/.test(header)
}

function inventPerson(
  dice: Dice,
  items: readonly Column[],
  at: number,
  dropped?: Column,
): HandMadePerson {
  // Takes items alone, since an idle column has no entry in `GROUPS`. A blank cell is null and
  // counts as 0.
  const amounts = items.map(({ group, header, isKnown, cells }) => {
    const { sign } = GROUPS[group as keyof typeof GROUPS]
    return { header, isKnown, amount: Number(cells[at]), signed: sign * Number(cells[at]) }
  })
  // Net pay includes the unknown columns too. `unknown` leaves out blank cells and the employer's
  // share, whose signed amount is 0, while `kept` goes by the plain label and not by the spelling
  // in the sheet.
  return {
    name: `${'韩唐冯董萧'[at]}${dice.pick([...'禾苗川宁岚'])}`,
    net: sum(amounts.map(({ signed }) => signed)),
    unknown: amounts
      .filter(({ isKnown, amount, signed }) => !isKnown && amount && signed)
      .map(({ header, amount }) => ({ header, amount })),
    kept: dropped?.cells[at] ? [{ header: dropped.label, amount: Number(dropped.cells[at]) }] : [],
  }
}

/**
 * Basic pay is in each sheet and the other known columns come in about half the time. Unknown ones
 * follow them within the group, which is what `isKnown` relies on: with two read columns, places 0
 * and 1 are known and the rest are not.
 */
function inventItems(dice: Dice, size: number, unknownOdds: number): Column[] {
  return Object.entries(GROUPS).flatMap(([group, { sign, known, unknown }]) => {
    const isChosen = (odds: number) => dice.below(30) < odds
    const read = known.filter((label) => label === '基本工资' || isChosen(15))
    // Of two columns with one name only the first is read.
    const unread = [...unknown, ...(sign ? read.slice(-1) : [])].filter(() => isChosen(unknownOdds))
    return [...read, ...unread].map((label, place): Column => {
      // Up to 89.99 is added to the base. Even all 14 possible deductions, one of them repeated,
      // come to at most 14 × 109.99 = 1539.86, so a basic pay of 2500 or more keeps net pay
      // positive.
      const base = label === '基本工资' ? 2500 : sign > 0 ? 300 : 20
      return {
        group,
        label,
        header: spell(dice, label),
        cells: Array.from({ length: size }, () =>
          label !== '基本工资' && isChosen(8) ? null : base + dice.below(9000) / 100,
        ),
        isKnown: place < read.length,
      }
    })
  })
}

/**
 * The line break imitates a narrow cell: 加班延时补助 becomes 加班 above 延时补助, and a name of two
 * characters merely ends in a break.
 */
function spell(dice: Dice, label: string): string {
  const name = label === '个税' ? dice.pick(['个税', '个人所得税']) : label
  return dice.pick([
    name,
    name,
    `${name}(元)`,
    `${name}（元）`,
    `${name.slice(0, 2)}\n${name.slice(2)}`,
  ])
}

function plainColumn(header: string, cells: Cell[]): Column {
  return { group: '', label: header, header, cells, isKnown: true }
}

/**
 * The last two have a row of group titles. They differ in where a column without a group has its
 * name: in the lower row, or in the upper one merged over both.
 */
type HeaderKind = 'one row' | 'titles above' | 'merged down'

function layOut(
  dice: Dice,
  people: readonly HandMadePerson[],
  columns: readonly Column[],
  hidesSomebody: boolean,
): WorkSheet {
  const lead = ['序号', '姓名', '证件号码', ...(dice.below(2) ? ['岗位'] : [])]
  const kind = dice.pick<HeaderKind>(['one row', 'titles above', 'merged down'])
  const names = [...lead, ...columns.map(({ header }) => header)]
  const groups = [...lead.map(() => ''), ...columns.map(({ group }) => group)]
  const head: Cell[][] = [[dice.pick(TITLES)]]
  if (dice.below(3) === 0) head.push(dice.pick(DAYS_OF_MAKING))
  if (dice.below(2)) head.push(['单位名称：澄阜实验小学', null, null, '单位：元'])
  // The title spans the full width. Ranges are gathered as text here and decoded once the sheet
  // exists.
  const merges = [`A1:${utils.encode_col(names.length - 1)}1`]
  // `head.length` is the zero-based row at which the header will start, so it has to be read
  // before the header is pushed.
  const header =
    kind === 'one row' ? [names] : groupedHeader(kind, names, groups, head.length, merges)
  // Joins the header itself, so a repeated header further down carries the numbers as well.
  if (dice.below(4) === 0) header.push(numberColumns(dice, names.length))
  head.push(...header)

  const listed = people.map((_, at) => at)
  const shown = hidesSomebody ? listed.slice(1) : listed
  const body = people.map(({ name }, at): Cell[] => [
    at + 1,
    name,
    inventIdCard(2001, at),
    ...lead.slice(3).map(() => '代课教师'),
    ...columns.map(({ cells }) => cells[at]),
  ])
  // `places` are indexes of people and may repeat. The label falls under 序号 or 姓名.
  const sumRow = (label: string, places: readonly number[]): Cell[] => {
    const margin = lead.map((): Cell => null)
    margin[dice.below(2)] = label
    return [...margin, ...columns.map(({ cells }) => totalOf(places.map((at) => cells[at])))]
  }
  // The next printed page begins there.
  if (people.length > 2 && dice.below(4) === 0) body.splice(2, 0, head[0], ...header)
  // Inserted at the same index after the page break, so that the subtotal of the first two people
  // ends up above the repeated title, still on their own page.
  if (people.length > 2 && dice.below(4) === 0)
    body.splice(2, 0, sumRow(dice.pick(['小计', '教师小计']), [0, 1]))
  // A hidden person forces this row, because the short total is what gives them away. With three
  // people it adds up the second and third.
  if (hidesSomebody || dice.below(3)) body.push(sumRow(dice.pick(TOTALS), shown))
  // Listing everybody twice doubles each sum, as if two equal months had been paid: 2500 becomes
  // 5000.
  if (dice.below(4) === 0) body.push(sumRow('本年累计', [...listed, ...listed]))
  if (dice.below(3) === 0) body.push([])
  if (dice.below(2)) body.push([null, dice.pick(FOOTERS)])

  const sheet = utils.aoa_to_sheet([...head, ...body])
  sheet['!merges'] = merges.map((range) => utils.decode_range(range))
  return sheet
}

/** 1, 2, 3 …, or 甲, 乙, ①, ② … */
function numberColumns(dice: Dice, count: number): Cell[] {
  const numbers = Array.from({ length: count }, (_, at) => at + 1)
  // For five columns the choices are 1 to 5, the same numbers formatted as money, 甲 乙 (1) (2) (3),
  // or 1 to 4 followed by the text 5=5-6.
  return dice.pick<Cell[]>([
    numbers,
    numbers.map((number) => ({ t: 'n', v: number, z: '"¥"#,##0.00' })),
    ['甲', '乙', ...numbers.slice(2).map((number) => `(${number - 2})`)],
    numbers.map((number) => (number === count ? `${number}=5-6` : number)),
  ])
}

/** Two rows: the titles of the groups, and below them the names of their columns. */
function groupedHeader(
  kind: HeaderKind,
  names: readonly string[],
  groups: readonly string[],
  firstRow: number,
  merges: string[],
): Cell[][] {
  const [upper, lower] = [names, names].map((row): Cell[] => row.map(() => null))
  const at = (column: number, row: number) => utils.encode_cell({ c: column, r: firstRow + row })
  names.forEach((name, column) => {
    const group = groups[column]
    if (group) {
      lower[column] = name
      // The first column of a run has already written the title and the merge.
      if (groups[column - 1] === group) return
      upper[column] = group
      // The run ends before the next column of another group, or at the last column when there is
      // none. If columns 3 and 4 share a group and 5 does not, `next` is 5 and the merge covers 3
      // to 4.
      const next = groups.findIndex((other, place) => place > column && other !== group)
      const last = next < 0 ? names.length - 1 : next - 1
      if (last > column) merges.push(`${at(column, 0)}:${at(last, 0)}`)
    } else if (kind === 'merged down') {
      upper[column] = name
      merges.push(`${at(column, 0)}:${at(column, 1)}`)
    } else lower[column] = name
  })
  return [upper, lower]
}

/**
 * Blanks count as 0, and any number is added up, even days or telephone numbers. One text or date
 * cell leaves the total blank.
 */
function totalOf(cells: readonly Cell[]): Cell {
  return cells.every((cell) => cell === null || typeof cell === 'number')
    ? sum(cells.map(Number))
    : null
}

/**
 * Adds whole cents so that binary fractions do not pile up: 0.1 and 0.2 become 10 and 20, which
 * give 0.3. No amounts give 0.
 */
function sum(amounts: readonly number[]): number {
  return amounts.reduce((cents, amount) => cents + Math.round(amount * 100), 0) / 100
}
