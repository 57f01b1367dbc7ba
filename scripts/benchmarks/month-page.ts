/**
 * The month page with 2,000 people and ten years of runs. A sheet must be drawn within twice the
 * time of the core's own answers plus 300 ms, and 10,000 differences must not halt the window.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { fromWire, toWire } from '../../src/shared/app/wire.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { generateMonth, prepareMonth, SAMPLE_DAY } from '../../tests/support/month.ts'
import { inventSchool } from '../../tests/support/school.ts'
import { copyRunIntoTenYears } from '../../tests/support/ten-years.ts'
import { longestStandstill, report, timeOf } from '../measure.ts'

const app = await startTestApp({ now: SAMPLE_DAY })
const { page } = app
page.setDefaultTimeout(180_000)
await generateMonth(app, await prepareMonth(app, { school: inventSchool(2000) }))
await copyRunIntoTenYears(app)
await page.setViewportSize({ width: 1100, height: 720 })
await page.reload()

const press = (name: string) =>
  page
    .locator(`button:text-is("${name}"), button:has(:text-is("${name}"))`)
    .last()
    .dispatchEvent('click')
/** The next preview, by the frame's own event: looking for it again and again would add waits. */
const previewIsDrawn = () =>
  page.evaluate(
    () =>
      new Promise((resolve) => {
        document.addEventListener('load', () => requestAnimationFrame(resolve), {
          capture: true,
          once: true,
        })
      }),
  )

await press('工资业务')
await page.frameLocator('[title="报表打印预览"]').locator('td').first().waitFor()
await measure('查看', () => press('查看'), previewIsDrawn)
for (const tab of ['工资汇总', '在职工资', '退休房补'])
  await measure(tab, () => openTab(tab), previewIsDrawn)
for (const tab of ['补发工资', '凭证'])
  await measure(
    tab,
    () => openTab(tab),
    () => page.locator(`table[aria-label="${tab}"]`).waitFor(),
  )
await measureDifferences()
await app.stop()

function openTab(name: string) {
  return page.locator(`[id="tab-${name}"]`).dispatchEvent('click')
}

/** The core's time is that of the same requests, sent again past the window. */
async function measure(
  what: string,
  click: () => Promise<unknown>,
  isDrawn: () => Promise<unknown>,
) {
  const requests: [string, ...unknown[]][] = []
  page.on('request', (request) => {
    const body = request.postData() ?? ''
    if (/get-run-report|get-salary-html/.test(body)) requests.push(fromWire(body) as [string])
  })
  const pageMs = await timeOf(() => click().then(isDrawn))
  page.removeAllListeners('request')
  let coreMs = 0
  for (const request of requests) coreMs += await timeOf(() => app.request(...request))
  report(`${what}: ms until it is drawn`, pageMs, Math.round(2 * coreMs + 300))
}

/** The preprocess is answered here: only the page's part is measured. */
async function measureDifferences() {
  const rows = Array.from({ length: 10_000 }, (_, index) => ({
    name: `教师${index}`,
    idCard: String(index).padStart(18, '9'),
    batchCode: '001',
    fieldName: '岗位工资',
    oldValue: index,
    newValue: index + 1,
    reason: '工资、个税或合计重算',
  }))
  const payrollWriteReview = { token: '', period: '2025-03', rows }
  const body = toWire({ value: { ok: false, messages: [], warnings: [], payrollWriteReview } })
  await page.route('**/request', (route) =>
    route.request().postData()?.includes('app:run-workflow')
      ? route.fulfill({ body })
      : route.fallback(),
  )
  await press('工资报账')
  const standstillMs = await longestStandstill(page, async () => {
    await press('确认并开始')
    await page.getByText('教师0', { exact: true }).hover()
    for (let step = 0; step < 100; step++) {
      await page.mouse.wheel(0, 600)
      await pause(16)
    }
  })
  report('10,000 differences: longest standstill in ms', standstillMs, 200)
}
