/** The assessment's preview over a long history, and the annual export of a large school. */
import assert from 'node:assert/strict'
import {
  exportAnnualAdjustment,
  previewAnnualAdjustment,
} from '../../src/main/adjustments/annual/adjustment.ts'
import { runInsuranceAssessmentPreview } from '../../src/main/adjustments/assessment/assessment.ts'
import { transact } from '../../src/main/app/database/index.ts'
import {
  buildWorkbook,
  readExternalWorkbook,
  saveWorkbook,
  workbookExtensionOf,
} from '../../src/main/workbooks/index.ts'
import { toWire } from '../../src/shared/app/wire.ts'
import { payrollPeriodKey } from '../../src/shared/periods.ts'
import {
  assessmentRequest,
  writeAssessmentFile,
  writeHousingAccounts,
} from '../../tests/support/adjustment-files.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { storeSealedMonths } from '../../tests/support/history.ts'
import { inventSchool, storeSchool } from '../../tests/support/school.ts'
import { median, ratioOf, report } from '../measure.ts'

/** The size of the school that has so many people in service. */
const SIZES = { 100: 120, 400: 479, 2000: 2394 }

// Disposal at the end of the module runs in reverse order: first the app, then this business.
await using business = await openBusiness()
report('assessment of 400 × 12 months ÷ reading files and history', await assessmentRatio(), 3)
report('annual export of 2,000 ÷ writing its workbooks', await exportRatio(), 3)

await using app = await startTestApp()
await app.login()
// Twenty times as many people may take at most three times as long, so the table's cost must not
// grow with its length.
report(
  'review table of 2,000 ÷ of 100',
  (await tableMs(SIZES[2000])) / (await tableMs(SIZES[100])),
  3,
)

/**
 * Both sides read the same twelve workbooks, and the bare side also selects the whole history
 * once. What the ratio shows beyond 1 is therefore the matching and the building of rows.
 */
async function assessmentRatio() {
  // Index 0 is January 2016 and index 119 is December 2025 (2016 + 9, 119 % 12 + 1), so the last
  // twelve months, taken for the files, are one whole calendar year.
  const months = Array.from({ length: 120 }, (_, index) => ({
    year: 2016 + Math.floor(index / 12),
    month: (index % 12) + 1,
  }))
  const school = inventSchool(SIZES[400], months[119])
  await transact((db) => storeSealedMonths(db, SIZES[400], months))
  const files = months
    .slice(-12)
    .map((month) => writeAssessmentFile(business.root, school, [payrollPeriodKey(month)]))
  return ratioOf(
    async () => {
      const { rows } = await runInsuranceAssessmentPreview(assessmentRequest(files))
      // 400 people × 12 months × 4 rows make 19,200. A preview that dropped people or months would
      // seem fast, so a wrong count stops the benchmark.
      assert.equal(rows.length, 400 * 12 * 4)
    },
    async () => {
      await Promise.all(files.map((file) => readExternalWorkbook(file)))
      business.db.all('SELECT id, id_card, name, values_json FROM history_salary_records')
    },
    3,
  )
}

async function exportRatio() {
  const school = await transact((db) => storeSchool(db, inventSchool(SIZES[2000])))
  const housingAccountWorkbookPath = writeHousingAccounts(business.root, school)
  const preview = await previewAnnualAdjustment({
    dataSourceMode: 'integrated',
    housingAccountWorkbookPath,
  })
  // The next export sends the whole preview again, so the version that comes back has to be kept
  // in it. Otherwise a repeated export would still carry the version of the first preview.
  const exportAgain = async () => {
    const result = await exportAnnualAdjustment({ ...preview, batchSelections: [] })
    preview.version = result.version
    return result
  }
  // This first export is not timed. It yields the workbooks that the bare side then writes again.
  const { reviewPath, socialBasePath, housingDeclarationPath = '' } = await exportAgain()
  // Everything is read into memory beforehand, so that the yardstick holds only building and
  // saving. A cell's stored value is preferred, and its text stands in only where the value is
  // null or undefined.
  const books = await Promise.all(
    [reviewPath, socialBasePath, housingDeclarationPath].map(async (file) => ({
      file,
      sheets: (await readExternalWorkbook(file)).sheets.map(({ name, rows, values }) => ({
        name,
        rows: rows.map((texts, row) => texts.map((text, column) => values[row][column] ?? text)),
      })),
    })),
  )
  const writeBare = async () => {
    for (const { file, sheets } of books)
      saveWorkbook(file, await buildWorkbook(sheets, workbookExtensionOf(file)))
  }
  // Packing the answer counts here: the table's time begins when the answer has arrived.
  return ratioOf(async () => toWire(await exportAgain()), writeBare, 3)
}

/** From the arrival of the export's answer to the first row on the screen. */
async function tableMs(size: number) {
  const { page } = app
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  await app.request('monthly-payroll:settings:set', { dataSourceMode: 'integrated' })
  await app.storeSchool(inventSchool(size))
  await page.reload()
  await press('工资业务')
  await press('社保个税')
  await page.getByText('本月工资表', { exact: true }).waitFor({ state: 'hidden' })
  const times: number[] = []
  // Six rounds, 0 to 5, of which the last five count.
  for (let round = 0; round <= 5; round++) {
    await press('下一步：预览')
    // Cleared before the press, so that the longest load found below is not one from an earlier
    // step.
    await page.evaluate(() => performance.clearResourceTimings())
    await press('生成核对表及申报文件')
    // The page works out the time itself as soon as a check finds the row, which keeps the way
    // back to this process out of the figure. Returning false makes the check run again.
    const shown = await page.waitForFunction(() => {
      if (!document.querySelector('[title="确认后写入（含重算合计）"]')) return false
      const loads = performance.getEntriesByType('resource') as PerformanceResourceTiming[]
      const longest = loads.reduce((a, b) => (a.duration > b.duration ? a : b))
      return performance.now() - longest.responseEnd
    })
    times.push(Number(await shown.jsonValue()))
    // Goes back to the start, where the next round finds its preview button again.
    await press('重新开始')
  }
  // The first round only warms up.
  return median(times.slice(1))
}
