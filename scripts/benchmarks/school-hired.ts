/** Whether years of closed months slow down the page 校聘工资. */
import { payrollPeriodKey, periodOfDate } from '../../src/shared/periods.ts'
import { startTestApp, type TestApp } from '../../tests/support/app.ts'
import { inventSchoolHiredStaff, withSchoolHiredStaff } from '../../tests/support/school-hired.ts'
import { ratioOf, report } from '../measure.ts'

/**
 * Every saved month holds these same rows, and openPage waits for the first one's name to know
 * that the ledger is shown.
 */
const rows = inventSchoolHiredStaff(100)

await using young = await startWith(0)
await using old = await startWith(120)
const ratio = await ratioOf(
  () => openPage(old),
  () => openPage(young),
  5,
  () => Promise.all([old, young].map(beginAnew)),
)
report('open 校聘工资 with ten closed years / with the open month alone', ratio, 1.5)

/**
 * Saves the closed months and then January 2025. Date accepts negative months: -120 is January
 * 2015. With 0 the loop still runs once, for the open month.
 */
async function startWith(closedMonths: number) {
  const app = await startTestApp({ now: '2025-02-10T09:00:00' })
  await app.login()
  await app.storeSchool(withSchoolHiredStaff())
  for (let month = -closedMonths; month <= 0; month++) {
    const period = payrollPeriodKey(periodOfDate(new Date(2025, month)))
    await app.request('temporary-payroll:save-ledger', {
      salary: { period, expectedVersion: 0, rows },
    })
  }
  // Everything before 2025 is archived after saving, which leaves January 2025 as the one open
  // month in both apps.
  await app.sql(`UPDATE temporary_payroll_periods SET status = 'archived' WHERE year < 2025`)
  return app
}

/**
 * Leaves the app on another module, with its data shown, so that the click in openPage really
 * opens the page and no earlier loading runs into the timing.
 */
async function beginAnew({ page }: TestApp) {
  await page.reload()
  await page.getByRole('button', { name: '工资数据', exact: true }).click()
  await page.getByRole('button', { name: '编辑' }).first().waitFor()
}

async function openPage({ page }: TestApp) {
  await page.getByRole('button', { name: '校聘工资' }).click()
  await page.getByText(rows[0].name).waitFor()
  // Usable only once every open month is read.
  await page.locator('button:enabled', { hasText: '导入' }).waitFor()
}
