/**
 * A school's November, December and January, from an empty drive. Each stage builds on the one
 * before. What must come out is worked out in `support/year/books.ts`.
 */

import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, test } from 'node:test'
import type { DataSourceMode, MonthlyPayrollInput } from '../src/shared/payroll/month/input.ts'
import type { PayrollReportSnapshot } from '../src/shared/payroll/outputs/report.ts'
import { writeHousingAccounts } from './support/adjustment-files.ts'
import { startTestApp } from './support/app.ts'
import { startTestCore } from './support/core.ts'
import { askReimbursement, reimburseInvoices } from './support/invoices.ts'
import { closeMonth, generateMonth, listRuns } from './support/month.ts'
import { startTestPortal } from './support/portal/index.ts'
import { readPdfPages } from './support/printers.ts'
import { inventSchool } from './support/school.ts'
import {
  asDesignatedUnit,
  generatePackage,
  inventSchoolHiredStaff,
  saveLedger,
} from './support/school-hired.ts'
import { sampleRegistration, sampleTripLine, startTravelService } from './support/travel-service.ts'
import { assertEqualData, assertInStep, PAYDAY_PC, pairPcs } from './support/two-pcs.ts'
import { assertSalaryTables, assertSealedHistory, followPortal } from './support/year/audit.ts'
import {
  activeOf,
  contributionsOnNewBases,
  type Month,
  payslipsOf,
  writeDeclarations,
  writeSalaryWorkbook,
} from './support/year/books.ts'
import { addRow, editRow, rowIdOf, useWindow } from './support/year/desk.ts'

const NOVEMBER = { year: 2025, month: 11 }
const school = asDesignatedUnit(inventSchool(10, NOVEMBER))
/**
 * Identity cards are kept, not person objects: each new month works on a clone, so an object taken
 * from an earlier month would no longer be the one compared. The first person is promoted and the
 * fourth retires.
 */
const [promoted, , , retiring] = school.people.map(({ idCard }) => idCard)

/**
 * The portal comes up before the app, because the app receives its address through the environment
 * when it starts. It is stopped last for the same reason, once both PCs are down.
 */
const portal = await startTestPortal(school)
const treasury = followPortal(portal, school)
const travel = await startTravelService()
const now = '2025-11-10T09:00:00'
const app = await startTestApp({ now, env: { PAYROLL_PORTAL_HOST: portal.host, ...travel.env } })
const second = await startTestCore({ ...PAYDAY_PC, now })
after(async () => {
  await Promise.all([app.stop(), second.stop(), travel[Symbol.asyncDispose]()])
  await portal.stop()
})
const { see, press, ...clerk } = useWindow(app)
const { importFolder } = app.instance

/**
 * Expected state of every month whose close was kept, oldest first. Each later close checks all of
 * them again, which shows whether new work has disturbed an older month.
 */
const closedMonths: Month[] = []
/**
 * The expected state of the current month. Stages change it alongside the app, and the assertions
 * compare the two. It is a clone, so these changes do not reach `school`. `paid` starts empty
 * because no earlier month has school-hired salaries waiting to be booked.
 */
let month: Month = {
  ...structuredClone(school),
  insured: inventSchoolHiredStaff(2),
  paid: [],
  reimbursed: [],
}
/**
 * Set by `beginMonth`, so it has no value during November, which runs through the window instead.
 */
let input: MonthlyPayrollInput
let isOnTrack = true

// November: the first day and the first payday, in the window, from the portal's data.

stage('an empty installation gets its settings', async () => {
  await clerk.fillInSettings(school.unit)
  await clerk.leave()
  await saveLedger(app, '2025-11', month.insured)
})

stage('the salary tables come from the portal', async () => {
  // The month is opened at the portal before the window asks for data, since the salary tables are
  // filled from there.
  treasury.openMonth(NOVEMBER)
  await clerk.enter()
  await press('初始化工资数据')
  await see('已初始化工资数据：导入 10 行')
  await assertSalaryTables(app, month)
})

stage('November is generated from the files in the import folder', async () => {
  // Taxes go into the expected month first, because the declaration files are written from it.
  assessTaxes()
  writeDeclarations(importFolder, month)
  await press('工资业务')
  await see('本地：工资+社保+个税')
  await press('工资报账', '确认并开始', '确认全部差异并写入')
  await see(/：可发起月结。/)
  await assertSalaryTables(app, month)
})

stage('November is printed', async () => {
  await app.page.getByText('打印设置', { exact: true }).click()
  await app.page.getByRole('combobox', { name: '票据打印机' }).click()
  await app.page.getByRole('option', { name: '凭证打印机' }).click()
  await press('全部打印')
  await see(/已发送 \d 项到打印机/)
  await assertPrinted(app.printed)
})

stage('November is pushed', async () => {
  await clerk.pushSalaries()
  assertPortal()
})

stage('November is closed, and a second PC joins', async () => {
  await press('月结', '确认月结')
  await see('2025年11月已月结')
  await clerk.leave()
  await second.login()
  await pairPcs(app, second)
  // The second PC has just joined, so this also checks that November's sealed month reached it
  // through pairing.
  await assertClosed()
})

// December: by requests, from the unit's salary workbook.

stage('in December somebody retires, and a raise is paid back for two months', async () => {
  await beginMonth({ year: 2025, month: 12 }, 'salary-workbook')
  await app.request('worksheet:retire-active-employee', await rowIdOf(app, '在职工资', retiring))
  // Only the expected month is changed here; the request above did the same in the app. The salary
  // items are emptied because those of an active employee no longer apply.
  Object.assign(personOf(retiring), { table: '退休工资', pay: {} })
  treasury.openMonth(month.period, [personOf(retiring)])
  const { pay } = personOf(promoted)
  // The back pay is two months of the raise, 2 × 380 = 760. The app is not told by request: it
  // learns of both from the workbook written below. In January the raise stays, while `monthAfter`
  // clears the back pay.
  Object.assign(pay, { 岗位工资: pay.岗位工资 + 380, 基本补发: 760 })
  // A new list is assigned and the old one left alone, because `paid` still refers to November's
  // two people, whose salaries are booked this month.
  month.insured = inventSchoolHiredStaff(3)
  await saveLedger(app, '2025-12', month.insured)

  input = { ...input, ...writeDeclarations(importFolder, month) }
  input.salaryWorkbookPath = writeSalaryWorkbook(importFolder, month)
  await generateMonth(app, input)
  await assertSalaryTables(app, month)
})

stage("December's close is cancelled for the new retiree's housing subsidy", async () => {
  const [{ id }] = await listRuns(app)
  await closeMonth(app, id)
  await assertInStep(app, second)
  // November's school-hired package is generated only further down, so this first close must hold
  // none of those payments.
  await assertSealedHistory(second, { ...month, paid: [] })

  await app.request('monthly-payroll:cancel-month-close', id)
  personOf(retiring).pay.住房补贴 = 286.45
  await editRow(app, '退休工资', retiring, { 住房补贴: 286.45 })
  // The input still names the workbook written before the subsidy existed, so the amount can only
  // come from the row edited just above.
  await generateMonth(app, input)
  await generatePackage(app, '2025-11')
  await assertInStep(app, second)
  for (const pc of [app, second]) await assertSalaryTables(pc, month)
})

stage('December is printed', printByRequest)
stage('December is pushed', pushSalaries)
stage("November's school-hired salaries are booked", pushSchoolHired)
stage('December is closed', closeByRequests)

// January: by requests, from the local salary tables.

stage('in January somebody is hired, and the annual bases change', async () => {
  await beginMonth({ year: 2026, month: 1 }, 'integrated')
  // The same invention with eleven people instead of ten; the last person and the last row of
  // active staff are the newcomer.
  const grown = inventSchool(11, month.period)
  const [newcomer] = grown.people.slice(-1)
  await addRow(app, '在职工资', grown.rows.在职工资.at(-1) as Record<string, string | number>)
  month.people.push(newcomer)
  treasury.openMonth(month.period, [newcomer])

  const preview = await app.request('social-base:preview', {
    dataSourceMode: 'integrated',
    housingAccountWorkbookPath: writeHousingAccounts(app.root, grown),
  })
  const review = await app.request('social-base:export', { ...preview, batchSelections: [] })
  await app.request('social-base:apply', review)
  for (const person of activeOf(month)) Object.assign(person.pay, contributionsOnNewBases(person))
  // `beginMonth` assessed the taxes before the newcomer had joined. The amounts depend only on
  // place and month, so a second run adds the missing one and repeats the others.
  assessTaxes()

  await saveLedger(app, '2026-01', month.insured)
  // The file paths are passed on but not stored in `input`, which therefore has no workbook path
  // this month; `printByRequest` chooses its source by that.
  await generateMonth(app, { ...input, ...writeDeclarations(importFolder, month) })
  await generatePackage(app, '2025-12')
  await assertSalaryTables(app, month)
})

stage('January is printed', printByRequest)
stage('January is pushed', pushSalaries)
stage("December's school-hired salaries are booked", pushSchoolHired)

stage('invoices that the second PC has booked are pushed by the first', async () => {
  const [stationer, printer] = ['6200000000000000011', '6200000000000000022']
  const invoices = [
    { total_amount: 1280.35, pay_amount: 1280.35, payee_account: stationer },
    { total_amount: 96.7, pay_amount: 96.7, payee_account: printer, payee_name: '澄阜县印刷厂' },
  ].map((invoice) => ({ ...invoice, invoice_date: '2026-01-05' }))
  const { batchNo } = await reimburseInvoices(second, '2026-01-10', invoices)
  month.reimbursed.push([stationer, 1280.35], [printer, 96.7])
  // The batch was booked on the second PC, so the first must have caught up before its window can
  // push it.
  await assertInStep(app, second)
  await pushBatch(batchNo)
})

stage('a journey is reimbursed', async () => {
  const [{ name }, account] = [personOf(promoted), '6200000000000000033']
  const trip = sampleTripLine({ travel_date: '2026-01-06', days: 3, hotel_fee: 418.2 })
  const journey = sampleRegistration(1, { applicant_name: name, traveler_count: 1 }, [trip])
  travel.applications = [journey]
  // Three days at 100, then 35.5, then the hotel fee of 418.2: 753.7 in all.
  month.reimbursed.push([account, 3 * 100 + 35.5 + 418.2])
  const bank = { payee_name: name, payee_bank: '澄阜农商银行城关支行', payee_account: account }
  await askReimbursement(app, 'crud:insert', 'bankAccount', bank)

  await app.request('travel-reimb:list')
  const ask = (action: string, ...values: unknown[]) =>
    app.request(`travel-reimb:${action}-reimbursement`, [journey.id], '2026-01-10', ...values)
  const batch = await ask('prepare', {})
  await ask('confirm', batch.batchNo, batch)
  await pushBatch(batch.batchNo)
})

stage('January is closed', closeByRequests)

stage('a backup brings the whole year to a third PC', async () => {
  await app.queueDialogs(join(app.root, '年终.qhxcbackup'))
  const { filePath } = await app.request('backup:create-full')
  await using third = await startTestCore({ ...PAYDAY_PC, now: '2026-01-31T09:00:00' })
  await third.login()
  // The answers are queued before the restore is requested, in the order the dialogs appear: the
  // file, then the two confirmations. The restore restarts the program, hence the second login.
  await third.queueDialogs(filePath, '保存后重启恢复', '确认恢复并重启')
  await third.request('backup:restore-full')
  await third.login()

  // Without this count the loop below would pass on an empty list. December's cancelled close is
  // not in it, because that stage called `closeMonth` directly.
  assert.equal(closedMonths.length, 3)
  for (const closed of closedMonths) await assertSealedHistory(third, closed)
  await assertSalaryTables(third, monthAfter(month))
  await assertEqualData(app, third)
})

/** After a stage that failed the others fail at once, instead of each waiting in vain. */
function stage(name: string, work: () => Promise<void>) {
  test(name, async () => {
    assert.ok(isOnTrack, 'an earlier stage has failed')
    // Cleared before the work and set again only after it, so an exception anywhere in the stage
    // leaves it false for all that follow.
    isOnTrack = false
    await work()
    isOnTrack = true
  })
}

async function beginMonth(period: Month['period'], dataSourceMode: DataSourceMode) {
  // A new object replaces the old one, so the months already in `closedMonths` keep the values
  // they were closed with.
  month = monthAfter(month)
  assessTaxes()
  for (const pc of [app, second]) {
    await pc.setNow(`${period.year}-${String(period.month).padStart(2, '0')}-10T09:00:00`)
    await pc.login()
  }
  await app.request('monthly-payroll:settings:set', { dataSourceMode })
  input = { ...period, dataSourceMode }
}

/** Tax and back pay are for one month only. */
function monthAfter(before: Month): Month {
  const next = structuredClone(before)
  for (const { pay } of next.people) Object.assign(pay, { 个税: 0, 基本补发: 0 })
  const { year, month } = before.period
  const period = month === 12 ? { year: year + 1, month: 1 } : { year, month: month + 1 }
  // This month's insured staff are the ones whose salaries are booked next month, so the list
  // moves on to `paid`.
  return { ...next, period, paid: next.insured, reimbursed: [] }
}

/** Another amount for everybody in every month; one person pays none. */
function assessTaxes() {
  // Worked out in whole cents, then divided. In November the first person pays (1500 + 0 + 451) /
  // 100 = 19.51 and the second 22.88; the third pays none.
  for (const [index, { pay }] of activeOf(month).entries())
    pay.个税 = index === 2 ? 0 : (1500 + index * 337 + month.period.month * 41) / 100
}

function personOf(idCard: string) {
  return month.people.find((person) => person.idCard === idCard) ?? assert.fail(idCard)
}

async function printByRequest() {
  const { salaryWorkbookPath, taxWorkbookPath } = input
  const source = salaryWorkbookPath
    ? { salaryWorkbookPath, taxWorkbookPath }
    : { integratedPeriod: month.period }
  const [{ id }] = await listRuns(app)
  const { sheets }: PayrollReportSnapshot = await app.request('monthly-payroll:get-run-report', id)
  const extraSheets = sheets.filter(({ name }) => name === '退休房补')
  const job = { ...source, extraSheets, paper: 'a4', printerName: '报表打印机' }
  await app.request('monthly-payroll:print-salary-html', job)
  // The list of printed jobs keeps growing from November on, so only the newest is read.
  await assertPrinted(app.printed.slice(-1))
}

async function assertPrinted(jobs: typeof app.printed) {
  const pages = (await Promise.all(jobs.map(({ pdf }) => readPdfPages(pdf)))).flat()
  const text = pages.map(({ text }) => text).join(' ')
  // `net` is in cents. 512340 becomes "5123.4", which is also found inside a printed "5123.40".
  // Name and amount are looked for anywhere in the text, not side by side.
  for (const [name, { net }] of Object.entries(payslipsOf(month)))
    assert.ok(text.includes(name) && text.includes(String(net / 100)), `${name} ${net}`)
}

async function pushSalaries() {
  await clerk.enter()
  await clerk.pushSalaries()
  // Vouchers are left out here: the school-hired one is still to come, and `pushSchoolHired`
  // compares them all afterwards. It also relies on the window staying open from this stage.
  treasury.assertPayments(month)
}

async function pushSchoolHired() {
  await clerk.pushSchoolHiredVoucher()
  await clerk.leave()
  assertPortal()
}

async function pushBatch(batchNo: string) {
  await clerk.enter()
  await press('报账业务', '已报发票')
  await see(`当前批次：${batchNo}`)
  await press('推送报账')
  await see('✅ 报账已推送')
  await press('报账业务')
  await see(/^已推送$/)
  await clerk.leave()
  assertPortal()
}

async function closeByRequests() {
  const [{ id: outputId }] = await app.request('temporary-payroll:list-outputs')
  await app.request('temporary-payroll:close-month', { outputId })
  const [run] = await listRuns(app)
  await closeMonth(app, run.id)
  await assertClosed()
}

function assertPortal() {
  treasury.assertVouchers(month)
  treasury.assertPayments(month)
}

async function assertClosed() {
  // Added before the checks, so the month just closed is among those compared on both PCs. After a
  // close the salary tables must already stand as the next month begins, with tax and back pay at
  // zero.
  closedMonths.push(month)
  await assertInStep(app, second)
  for (const pc of [app, second]) {
    for (const closed of closedMonths) await assertSealedHistory(pc, closed)
    await assertSalaryTables(pc, monthAfter(month))
  }
}
