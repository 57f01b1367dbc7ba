/** What the PDF of a month's salaries costs beside rendering its finished pages. */

import { chromium } from 'playwright-core'
import { findBrowser } from '../../src/shell/find-browser.ts'
import { startTestCore } from '../../tests/support/core.ts'
import { inventSchool } from '../../tests/support/school.ts'
import { ratioOf, report, timeOf } from '../measure.ts'

// Disposal runs in reverse order when the module ends, also after a throw: the browser first, then
// the large core, then the small one.
await using small = await startSchool(400)
await using large = await startSchool(2000)
await using browser = await chromium.launch({ executablePath: findBrowser() })
const job = { integratedPeriod: inventSchool().period, paper: 'small', printProfiles: {} }
const exportPdf = (core: typeof small) => core.request('monthly-payroll:export-salary-pdf', job)

const preview: string = await small.request('monthly-payroll:get-salary-html', job)
const page = await browser.newPage()
async function renderPreview() {
  await page.setContent(preview)
  await page.pdf({ preferCSSPageSize: true, printBackground: true })
}

const exportSmall = () => exportPdf(small)
const exportLarge = () => exportPdf(large)
report('PDF of 400 people / rendering its preview', await ratioOf(exportSmall, renderPreview, 3), 3)
report('PDF of 2,000 people / PDF of 400', await ratioOf(exportLarge, exportSmall, 3), 7)
report('longest wait of another request / PDF of 2,000', await shareOfLongestWait(), 0.2)

async function startSchool(size: number) {
  const core = await startTestCore()
  await core.login()
  await core.storeSchool(inventSchool(size))
  return core
}

/**
 * Sends one small request after another while the large export runs, and divides the longest wait
 * by the export's own time. A longest wait of 1,500 ms during an export of 10,000 ms gives 0.15.
 */
async function shareOfLongestWait() {
  let isRunning = true
  let longestMs = 0
  // Left unawaited so that the loop below runs beside it. The flag falls on failure too, so the
  // loop ends and the await in the last line throws the export's error.
  const exported = timeOf(exportLarge).finally(() => {
    isRunning = false
  })
  while (isRunning)
    longestMs = Math.max(longestMs, await timeOf(() => large.request('print:list-printers')))
  return longestMs / (await exported)
}
