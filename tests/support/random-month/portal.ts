/**
 * What the budget portal would pay. It reads the very files that a push uploads and knows no rule of
 * the program: an amount in a salary file replaces the old one, back pay adds up.
 */

import assert from 'node:assert/strict'
import { read, utils } from '@e965/xlsx'
import type { PushFileKind } from '../../../src/shared/payroll/runs/push.ts'
import { centsOf } from '../portal/uploads.ts'
import { CONTRIBUTIONS, EARNINGS } from '../year/books.ts'

export type SalaryRow = Record<string, unknown>
export type SalaryTable = '在职工资' | '退休工资' | '其他工资'
export type SalaryTables = Record<SalaryTable, SalaryRow[]>
/** What everybody gets, item by item, by identity number. Deductions are negative. */
export type Payroll = Map<string, { name: string; cents: Record<string, number> }>

export interface PortalFile {
  kind: PushFileKind
  base64: string
}

interface BackpayRow {
  idCard: string
  name: string
  category: string
  amounts: unknown[]
}

export const BACKPAY = '补发补扣'
const ITEMS: Record<SalaryTable, string[]> = {
  在职工资: [...EARNINGS, '交通费'],
  退休工资: ['住房补贴', '其他一'],
  // The salary workbook brings a survivor's amount as a total only.
  其他工资: ['实发合计'],
}

/** One month of the portal. */
export class PortalMonth {
  /** False when no close has told the program how the month began. */
  readonly isSealed: boolean
  /** Whose upload had no sure end. */
  readonly everInDoubt = new Set<string>()
  /** All that the program has asked the clerk to see to in the portal by hand. */
  requests = ''
  readonly #begin: SalaryTables
  /** Whose back pay earlier months have paid and no close has cleared from the tables. */
  readonly #paidBefore: ReadonlySet<string>
  readonly #changes: { table: SalaryTable; rows: SalaryRow[] }[] = []
  #backpay: BackpayRow[] = []

  /** It takes over the salaries of the month before, which was closed unless it is given itself. */
  constructor(begin: SalaryTables, unclosed?: PortalMonth) {
    this.isSealed = !unclosed
    this.#begin = begin
    this.#paidBefore = unclosed ? unclosed.#whoHadBackpay() : new Set()
  }

  receive(file: PortalFile) {
    if (!file.kind.endsWith('backpay')) {
      const table = file.kind === 'salary' ? '在职工资' : '退休工资'
      this.#changes.push({ table, rows: readSalaryFile(file) })
      return
    }
    for (const row of readBackpayFile(file)) {
      const isThere = this.#backpay.some(
        ({ idCard, category }) => idCard === row.idCard && category === row.category,
      )
      assert.ok(!isThere, `The back pay of ${row.name} is sent twice`)
      const isOld = isIncrease(row) && this.#paidBefore.has(row.idCard)
      assert.ok(!isOld, `The back pay of ${row.name} is sent in a second month`)
      this.#backpay.push(row)
    }
  }

  /** The clerk does as he was asked, for those of whom nothing was uploaded. */
  enterBackpay(idCards: readonly string[], tables: SalaryTables) {
    const uploaded = new Set(this.#backpay.flatMap((row) => (row.category ? row.idCard : [])))
    const missing = idCards.filter((idCard) => !uploaded.has(idCard))
    const due = Object.values(tables)
      .flat()
      .filter(
        ({ 证件号码, 补发工资, 补扣工资 }) =>
          missing.includes(String(证件号码)) && (补发工资 || 补扣工资),
      )
      .map(({ 证件号码, 姓名, 补发工资, 补扣工资 }) => {
        const amounts = [Number(补发工资), -Number(补扣工资)]
        return { idCard: String(证件号码), name: String(姓名), category: '', amounts }
      })
    this.#backpay = [...this.#backpay.filter(({ idCard }) => !missing.includes(idCard)), ...due]
  }

  /** Whose pay these files would still change. */
  whoLacks(files: readonly PortalFile[]): string[] {
    const later = new PortalMonth(this.#begin)
    later.#changes.push(...this.#changes)
    later.#backpay.push(...this.#backpay)
    for (const file of files) later.receive(file)
    const now = this.pays()
    return [...later.pays()].flatMap(([idCard, { name, cents }]) => {
      const there = now.get(idCard)?.cents ?? {}
      const isSame = Object.keys(cents).every((item) => cents[item] === (there[item] ?? 0))
      return isSame ? [] : [name]
    })
  }

  pays(): Payroll {
    const tables = structuredClone(this.#begin)
    for (const { table, rows } of this.#changes)
      for (const change of rows) {
        const row = tables[table].find((row) => keyOf(row) === keyOf(change))
        if (row) Object.assign(row, change)
        else tables[table].push({ ...change })
      }
    const payroll = salariesOf(tables)
    for (const { idCard, name, amounts } of this.#backpay)
      add(payroll, { 证件号码: idCard, 姓名: name }, BACKPAY, centsOf(amounts))
    return payroll
  }

  #whoHadBackpay() {
    const now = this.#backpay.filter(isIncrease).map(({ idCard }) => idCard)
    return new Set([...this.#paidBefore, ...now])
  }
}

/** What the salary tables say that everybody is to get. */
export function payrollOf(tables: SalaryTables): Payroll {
  const payroll = salariesOf(tables)
  for (const row of Object.values(tables).flat())
    add(payroll, row, BACKPAY, centsOf([row.补发工资]) - centsOf([row.补扣工资]))
  return payroll
}

export function peopleIn(file: PortalFile): string[] {
  return readSalaryFile(file).map((row) => String(row.证件号码))
}

/** An empty cell changes nothing, so its column is left out. */
function readSalaryFile(file: PortalFile): SalaryRow[] {
  const [header, ...rows] = cellsOf(file)
  const names = header.map((cell) => String(cell).replace('*', ''))
  assert.ok(names.includes('证件号码') && names.includes('姓名'), 'wrong layout')
  return rows.map((cells) =>
    Object.fromEntries(
      names.flatMap((name, column) => (cells[column] === '' ? [] : [[name, cells[column]]])),
    ),
  )
}

function readBackpayFile(file: PortalFile): BackpayRow[] {
  const [, ...rows] = cellsOf(file)
  return rows.map(([idCard, , name, category, , ...amounts]) => ({
    idCard: String(idCard),
    name: String(name),
    category: String(category),
    amounts,
  }))
}

function cellsOf({ base64 }: PortalFile): unknown[][] {
  const { SheetNames, Sheets } = read(Buffer.from(base64, 'base64'))
  return utils.sheet_to_json(Sheets[SheetNames[0]], { header: 1, defval: '', blankrows: false })
}

/** Tax, which is withheld anew each month, is negative. */
function isIncrease({ amounts }: BackpayRow) {
  return amounts.some((amount) => Number(amount) > 0)
}

/** Without back pay, which is for one month only. */
function salariesOf(tables: SalaryTables): Payroll {
  const payroll: Payroll = new Map()
  for (const table of Object.keys(ITEMS) as SalaryTable[])
    for (const row of tables[table]) {
      for (const item of ITEMS[table]) add(payroll, row, `${table}的${item}`, centsOf([row[item]]))
      if (table === '其他工资') add(payroll, row, '其他工资的实发合计', -centsOf([row.补发工资]))
      if (table === '在职工资')
        for (const item of CONTRIBUTIONS) add(payroll, row, item, -centsOf([row[item]]))
    }
  return payroll
}

function add(payroll: Payroll, row: SalaryRow, item: string, amount: number) {
  const person = { name: String(row.姓名), cents: {} }
  const { cents } = payroll.getOrInsert(String(row.证件号码), person)
  cents[item] = (cents[item] ?? 0) + amount
}

function keyOf(row: SalaryRow) {
  return `${row.证件号码} ${row.工资批次编码}`
}
