/** What the clerk does to one month's salaries, to the same few people, with files as they come. */

import { writeFileSync } from 'node:fs'
import type {
  DataSourceMode,
  MonthlyPayrollInput,
} from '../../../src/shared/payroll/month/input.ts'
import { nextPeriod, type Period } from '../../../src/shared/periods.ts'
import type { TestCore } from '../core.ts'
import { centsOf } from '../portal/uploads.ts'
import type { Dice } from '../random-sync/dice.ts'
import { inventIdCard, inventSchool, type School, type SchoolPerson } from '../school.ts'
import { taxRows, writeSourceFiles } from '../source-files.ts'
import { workbookBytes } from '../workbooks.ts'
import type { SalaryRow, SalaryTable, SalaryTables } from './portal.ts'

const WORKSHEETS: Record<SalaryTable, string> = {
  在职工资: 'salary-active',
  退休工资: 'salary-retired',
  其他工资: 'salary-other',
}
const TABLES = Object.keys(WORKSHEETS) as SalaryTable[]

export type Deed = (office: Office, dice: Dice) => Promise<unknown>

/** Those of an ordinary month bring nothing that the import files could not carry. */
export const ORDINARY_DEEDS: Record<string, Deed> = {
  'raises somebody': (office, dice) =>
    office.edit('在职工资', '001', { 岗位工资: dice.pick([2000, 2100, 2380, 20000]) }),
  'raises somebody in the workbook': async (office, dice) => {
    const { 证件号码 } = dice.pick(await office.rowsOf('在职工资', '001'))
    office.onlyInWorkbook.set(`${证件号码}`, { 薪级工资: dice.pick([1500, 1565, 1630]) })
  },
  'grants back pay': (office, dice) =>
    office.edit('在职工资', '001', { 补发工资: dice.pick([0, 500, 5000]) }),
  'changes a travel allowance': (office, dice) =>
    office.edit('在职工资', '002', { 交通费: dice.pick([0, 300, 350]) }),
  'changes a housing subsidy': (office, dice) =>
    office.edit('退休工资', '001', { 住房补贴: dice.pick([0, 200, 260]) }),
  'grants a retiree back pay': (office, dice) =>
    office.edit('退休工资', '001', { 补发工资: dice.pick([0, 70]) }),
  'hires somebody': (office) => office.hire(),
}

export const DISORDERLY_DEEDS: Record<string, Deed> = {
  ...ORDINARY_DEEDS,
  'gets a corrected tax file': async (office, dice) => {
    const { 证件号码 } = dice.pick(await office.rowsOf('在职工资', '001'))
    office.taxes.set(`${证件号码}`, dice.pick([0, 15, 112.48]))
  },
  'gives the back pay to somebody else': async (office, dice) => {
    for (const { id, 补发工资 } of await office.rowsOf('在职工资', '001'))
      if (补发工资) await office.update('在职工资', id, { 补发工资: 0 })
    await office.edit('在职工资', '001', { 补发工资: dice.pick([500, 3000]) })
  },
  'changes an allowance': (office, dice) =>
    office.edit('在职工资', '001', { 其他一: dice.pick([0, 400, 500]) }),
  'changes a survivor': (office, dice) =>
    office.edit('其他工资', '001', { 住房补贴: dice.pick([800, 900]) }),
  'changes a retiree': (office, dice) =>
    office.edit('退休工资', '001', { 其他一: dice.pick([0, 60]) }),
  'grants a retiree a heating allowance': async (office, dice) => {
    const { id, sync_uid, ...retiree } = dice.pick(await office.rowsOf('退休工资', '001'))
    return office.pc.request('worksheet:create-record', WORKSHEETS.退休工资, {
      ...{ ...retiree, 工资批次编码: '002', 工资批次名称: '数币' },
      ...{ 住房补贴: dice.pick([0, null]), 补发工资: 0, 其他一: 60, 备注一: '取暖补助' },
    })
  },
  'sends somebody off': (office) => office.dismiss('在职工资', '001'),
  'retires somebody': (office) => office.retire(),
  'deletes a row of batch 002': (office) => office.dismiss('在职工资', '002'),
  'strikes off a retiree': (office) => office.dismiss('退休工资', '001'),
  'changes the mode': async (office) => {
    office.mode = office.mode === 'integrated' ? 'salary-workbook' : 'integrated'
  },
}

export class Office {
  readonly pc: TestCore
  period: Period = { year: 2025, month: 3 }
  mode: DataSourceMode
  /** By identity number; for the others `#usualTax`. */
  readonly taxes = new Map<string, number>()
  /** What the clerk has changed in the salary workbook but not in the tables. */
  readonly onlyInWorkbook = new Map<string, Record<string, number>>()
  readonly #dice: Dice
  /** Without tax, only those with back pay are in its file. */
  readonly #usualTax: number
  #hired = 0

  constructor(pc: TestCore, dice: Dice, mode: DataSourceMode) {
    this.pc = pc
    this.#dice = dice
    this.mode = mode
    this.#usualTax = dice.pick([0, 15])
  }

  /** Four have a travel allowance, which lies in a batch of its own; one of them is an official. */
  async open() {
    const school = inventSchool(9, this.period)
    Object.assign(school.rows.在职工资[1], { 工资类别编码: '001', 工资类别名称: '行政' })
    const travel = school.rows.在职工资.slice(0, 4).map((row) => ({
      ...Object.fromEntries(Object.entries(row).slice(0, 8)),
      工资批次编码: '002',
      工资批次名称: '数币',
      交通费: 300,
      应发工资: 300,
      实发合计: 300,
    }))
    school.rows.在职工资.push(...travel)
    await this.pc.login()
    await this.pc.storeSchool(school)
  }

  async tables(): Promise<SalaryTables> {
    const rows = await Promise.all(TABLES.map((table) => this.pc.sql(`SELECT * FROM ${table}`)))
    return Object.fromEntries(TABLES.map((table, at) => [table, rows[at]])) as SalaryTables
  }

  async rowsOf(table: SalaryTable, batch: string): Promise<SalaryRow[]> {
    return this.pc.sql(`SELECT * FROM ${table} WHERE 工资批次编码 = ? ORDER BY id`, batch)
  }

  async edit(table: SalaryTable, batch: string, values: Record<string, number>) {
    return this.update(table, (await this.#anyRow(table, batch)).id, values)
  }

  async update(table: SalaryTable, id: unknown, values: Record<string, number>) {
    return this.pc.request('worksheet:update-record', WORKSHEETS[table], id, values)
  }

  async hire() {
    const { id, sync_uid, ...colleague } = await this.#anyRow('在职工资', '001')
    const number = ++this.#hired
    return this.pc.request('worksheet:create-record', WORKSHEETS.在职工资, {
      ...colleague,
      姓名: `新人${'甲乙丙丁戊己庚辛壬癸'[number % 10]}${number}`,
      证件号码: inventIdCard(1999, number),
      补发工资: this.#dice.pick([0, 800]),
      补扣工资: 0,
    })
  }

  async retire() {
    const { 姓名, 证件号码, 单位编码, 单位名称, 业务年度, 月份 } = await this.dismiss(
      '在职工资',
      '001',
    )
    return this.pc.request('worksheet:create-record', WORKSHEETS.退休工资, {
      ...{ 姓名, 证件号码, 单位编码, 单位名称, 业务年度, 月份, 住房补贴: 230 },
      ...{
        工资类别编码: '006',
        工资类别名称: '事业退休',
        工资批次编码: '001',
        工资批次名称: '工资',
      },
    })
  }

  /** Of a person in batch 001 no other row is left either. */
  async dismiss(table: SalaryTable, batch: string) {
    const person = await this.#anyRow(table, batch, 2)
    const { id, 证件号码 } = person
    const rows = (await this.tables())[table]
    const gone = rows.filter(
      (row) => row.id === id || (batch === '001' && row.证件号码 === 证件号码),
    )
    for (const row of gone)
      await this.pc.request('worksheet:delete-record', WORKSHEETS[table], row.id)
    return person
  }

  async typeNextMonth() {
    const { year, month } = nextPeriod(this.period)
    for (const [table, rows] of Object.entries(await this.tables()) as [SalaryTable, SalaryRow[]][])
      for (const { id } of rows) await this.update(table, id, { 业务年度: year, 月份: month })
  }

  /** As the month page would send it. */
  async writeFiles(isComplete: boolean): Promise<MonthlyPayrollInput> {
    const school = this.#schoolOf(await this.tables())
    const files = writeSourceFiles(this.pc.instance.importFolder, school)
    const active = school.people.filter(({ table }) => table === '在职工资')
    const taxOf = (index: number) => this.taxes.get(active[index].idCard) ?? this.#usualTax
    writeFileSync(files.taxWorkbookPath, workbookBytes({ 税款计算: taxRows(school, taxOf) }))
    const isHere = () => isComplete || this.#dice.below(4)
    return {
      ...this.period,
      dataSourceMode: this.mode,
      ...(this.mode === 'salary-workbook' && { salaryWorkbookPath: files.salaryWorkbookPath }),
      ...(isHere() && { taxWorkbookPath: files.taxWorkbookPath }),
      ...(isHere() && { socialSecurityWorkbookPath: files.socialSecurityWorkbookPath }),
    }
  }

  /** The clerk keeps the workbook by the tables, except for what is changed there first. */
  #schoolOf(tables: SalaryTables): School {
    const people = TABLES.flatMap((table) =>
      [...Map.groupBy(tables[table], (row) => String(row.证件号码))].map(
        ([idCard, rows]): SchoolPerson => {
          const amounts = Object.keys(rows[0]).map((field) => [
            field,
            centsOf(rows.map((row) => Number(row[field]) || 0)) / 100,
          ])
          const pay = Object.fromEntries(amounts)
          // 补扣工资 of the tables is the tax, which the program writes into the workbook.
          if (table === '在职工资') Object.assign(pay, { 基本补发: pay.补发工资, 补扣工资: 0 })
          if (table === '其他工资') pay.住房补贴 = pay.实发合计
          if (this.mode === 'salary-workbook') Object.assign(pay, this.onlyInWorkbook.get(idCard))
          return { name: String(rows[0].姓名), idCard, table, pay }
        },
      ),
    )
    return { ...inventSchool(1, this.period), people }
  }

  async #anyRow(table: SalaryTable, batch: string, least = 1): Promise<SalaryRow> {
    const rows = await this.rowsOf(table, batch)
    if (rows.length < least) throw new Error('There is none')
    return this.#dice.pick(rows)
  }
}
