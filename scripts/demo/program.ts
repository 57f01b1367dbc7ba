/** The core process of the demo: the real shell, but with the demo's drive and a desktop on it. */

import { existsSync, mkdirSync, writeFileSync } from 'node:fs'
import { getDatabasePath, transact, useSchemaSteps } from '../../src/main/app/database/index.ts'
import { useShell } from '../../src/main/app/environment.ts'
import { ensureBusinessFolders, importFolderPath } from '../../src/main/app/instance/index.ts'
import { startProgram } from '../../src/main/start/index.ts'
import { SCHEMA_STEPS } from '../../src/main/start/schema-steps.ts'
import { formatLocalDate } from '../../src/shared/dates.ts'
import { payrollPeriodKey, previousPayrollPeriod } from '../../src/shared/periods.ts'
import { createShell } from '../../src/shell/index.ts'
import { writeAssessmentFile, writeHousingAccounts } from '../../tests/support/adjustment-files.ts'
import { sampleCapture, startCaptureCloud } from '../../tests/support/capture-cloud.ts'
import {
  pensionExportBytes,
  salaryBriefBytes,
  townshipRows,
} from '../../tests/support/corrections.ts'
import { storeSealedMonths } from '../../tests/support/history.ts'
import { writeInvoiceFiles } from '../../tests/support/invoice-files.ts'
import { startTestPortal } from '../../tests/support/portal/index.ts'
import { inventSchool, storeSchool } from '../../tests/support/school.ts'
import {
  asDesignatedUnit,
  inventSchoolHiredStaff,
  storeSchoolHiredMonth,
} from '../../tests/support/school-hired.ts'
import { writeSourceFiles } from '../../tests/support/source-files.ts'
import { inventRegistrations, startTravelService } from '../../tests/support/travel-service.ts'

const drive = process.env.PAYROLL_DEMO_DRIVE
// Stops before anything is written if the program was not started through the demo script, which
// sets this path.
if (!drive) throw new Error('请用 npm run demo 启动演示')

const shell = createShell(process.argv.slice(2))
// The folders are replaced before the shell is put to use, so that the database path and the
// import folder asked for later lie on the demo's drive.
Object.assign(shell.folders, { businessDrive: drive, desktop: `${drive}/desktop` })
useShell(shell)
useSchemaSteps(SCHEMA_STEPS)

const today = new Date()
/**
 * getMonth counts from 0, so 1 is added to get the calendar month. The demo therefore takes place
 * in the current month.
 */
const school = asDesignatedUnit(
  inventSchool(120, { year: today.getFullYear(), month: today.getMonth() + 1 }),
)
const schoolHired = inventSchoolHiredStaff(12)
// After a restore the program starts again, and finds its data.
if (!existsSync(getDatabasePath())) await furnishDrive()
// The test portal is started only if no host has been set; an address from outside is kept and no
// portal runs.
process.env.PAYROLL_PORTAL_HOST ??= (await startTestPortal(school)).host
// These services live in this process, so they start on every run, even when the drive is already
// furnished. They put their addresses into the environment and must do so before startProgram.
await serveTravelRegistrations()
await servePhoneCaptures()
await startProgram(shell)

/**
 * Fills the drive once, folders first, since the files are written into them. The import files,
 * the sealed history and the stored school all come from the same invented people and so agree
 * with each other.
 */
async function furnishDrive() {
  mkdirSync(`${drive}/desktop`)
  ensureBusinessFolders()
  writeSourceFiles(importFolderPath(), school, schoolHired)
  writeHousingAccounts(importFolderPath(), school)
  writeFileSync(`${drive}/desktop/工资简表.xlsx`, salaryBriefBytes(school))
  writeFileSync(`${drive}/desktop/人员明细导出.xlsx`, pensionExportBytes(school, 3180))
  await writeInvoiceFiles(importFolderPath(), school.unit.unitFullName)
  // The two months from which the performance pay is worked out; the housing subsidy needs December.
  const lastYear = [2, 12].map((month) => ({ year: today.getFullYear() - 1, month }))
  // A payday compares with the month before, which in January is that December.
  const lastMonth = previousPayrollPeriod(school.period)
  // In January the month before is last year's December, which the list above already holds, so
  // adding it would store it twice. In May the history is February and December of last year, and
  // April.
  const thisYear = lastMonth.month === 12 ? [] : [lastMonth]
  await transact((db) => storeSealedMonths(db, school.people.length, [...lastYear, ...thisYear]))
  // Covers the current month, and the month before where that lies in the same year.
  const assessed = [...thisYear, school.period].map(payrollPeriodKey)
  writeAssessmentFile(`${drive}/desktop`, school, assessed)
  // Set before the school is stored, so that the township rows go into the database with the
  // others.
  school.rows.乡镇补贴 = townshipRows(school)
  await transact((db) => storeSchool(db, school))
  // Uses the month before even in January, unlike the list above, because this ledger is stored
  // separately.
  await transact((db) => storeSchoolHiredMonth(db, payrollPeriodKey(lastMonth), schoolHired))
}

/**
 * Registers trips for the first nine people under the school's own name and code.
 */
async function serveTravelRegistrations() {
  const names = school.people.slice(0, 9).map(({ name }) => name)
  const { unitFullName: unitName, unitImportCode: school_code } = school.unit
  const own = { unit_name: unitName, school_name: unitName, school_code }
  const applications = inventRegistrations(names, payrollPeriodKey(school.period), own)
  const service = await startTravelService({ applications })
  // Every school that has settings takes the invented unit's name, so that it agrees with the name
  // in the applications.
  for (const settings of Object.values(service.settingsBySchool))
    if (settings) settings.unitName = unitName
  Object.assign(process.env, service.env)
}

async function servePhoneCaptures() {
  const issue_date = formatLocalDate(today)
  // The three captures differ on purpose: one has an account subject, one names a person of the
  // school as the reimburser, and one has the status buyer_mismatch with another school as buyer.
  // All bear today's date.
  const { env } = await startCaptureCloud([
    sampleCapture(1, { issue_date, account_subject: '办公费' }),
    sampleCapture(2, { issue_date, reimburser_name: school.people[0].name }),
    sampleCapture(3, { issue_date, status: 'buyer_mismatch', buyer_name: '澄阜县白鹭中学' }),
  ])
  Object.assign(process.env, env)
}
