/** From the button 推送凭证 of a school-hired row into the test portal, and back to the row. */

import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { pushQuestion } from '../src/ui/payroll/month/school-hire/school-hire-outputs.ts'
import { startTestApp } from './support/app.ts'
import { controlsOf } from './support/controls.ts'
import { SAMPLE_DAY } from './support/month.ts'
import { voucherImport } from './support/portal/areas/voucher-import.ts'
import { openPortalPage } from './support/portal/driving.ts'
import { startTestPortal } from './support/portal/index.ts'
import { asDesignatedUnit, generatePackage, saveLedger } from './support/school-hired.ts'

/**
 * The portal comes first because the app takes its host from the environment.
 */
const portal = await startTestPortal()
const app = await startTestApp({ now: SAMPLE_DAY, env: { PAYROLL_PORTAL_HOST: portal.host } })
after(async () => {
  await app.stop()
  await portal.stop()
})

const { button, see } = controlsOf(() => app.page)

test('the voucher arrives once, the row says so, and a repeat is asked about', async () => {
  await app.login()
  await app.storeSchool(asDesignatedUnit())
  await saveLedger(app, '2025-02')
  await generatePackage(app, '2025-02')
  // The page was loaded before the ledger and the package existed, so it is loaded afresh before
  // the portal opens.
  await app.logout()
  await app.page.reload()
  await openPortalPage(app)

  await button('工资业务').click()
  await button('推送凭证').click()
  await see('推送202502校聘工资第1版记账凭证？')
  await button('确认推送').click()
  await see('推送过程')
  await button('工资业务').click()
  await app.page.getByLabel('历史报表').getByText('已推送').waitFor()
  // The complete list also proves the single arrival, since a second push would add lines. 2307
  // stands there twice as two separate lines.
  assert.deepEqual(
    portal.of(voucherImport).lines.map(({ cells }) => cells[3]),
    ['500101', '2307', '2307', '210207', '410102', '7201010103', '61010202'],
  )
  assert.ok(await button('删除记录').isDisabled())
  // The repeat must end in a question about the voucher already pushed.
  await button('推送凭证').dispatchEvent('click')
  await see('此校聘凭证已成功推送')
})

test('after a restore, the vouchers of that month and earlier ones are asked about', async () => {
  // Writing the marker by hand stands for a restore, so no backup is needed.
  const marker = path.join(app.instance.userDataRoot, 'last-business-restore.json')
  const doubts = []
  // The voucher belongs to 202502. A restore on 20 January lies before that month and raises no
  // doubt; one on 20 February does.
  for (const restoredAt of ['2025-01-20T08:00:00.000Z', '2025-02-20T08:00:00.000Z']) {
    writeFileSync(marker, JSON.stringify({ restoredAt }))
    // Uses the package that the first test generated, and asks again for each marker.
    const [output] = await app.request('temporary-payroll:list-outputs')
    // The first test left the output as pushed; `pending` brings back the question for a first
    // push.
    doubts.push(pushQuestion({ ...output, pushStatus: 'pending' }, []).includes('恢复过备份'))
  }
  assert.deepEqual(doubts, [false, true])
})
