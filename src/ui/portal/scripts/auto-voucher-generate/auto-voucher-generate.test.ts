/*
 * Checks that bills which are already booked, or may be, are not sent a second time. Each test
 * opens a simulated page of waiting bills, changes the simulated portal behind its back, presses
 * the button and reads the final message. The tests differ in how the page can renew its list: by
 * reload, by query or not at all.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  BILLS_PAGE,
  waitingBills,
} from '../../../../../tests/support/portal/areas/waiting-bills.ts'
import { useToolBench, WORK } from '../../../../../tests/support/portal/tool-bench.ts'
import { normalizeAutoVoucherGenerateRules } from '../../../../shared/portal/rules/generation-rules.ts'

const bench = useToolBench('auto-voucher-generate/main.ts', waitingBills)
const ruleLibrary = normalizeAutoVoucherGenerateRules({}, new Date())
const open = () => bench.open(BILLS_PAGE, { ruleLibrary })

/**
 * Waits until the running mark is gone and takes the last message. Lines that start with Error are
 * passed over, because a failed run logs the error object after its status text.
 */
async function generate(): Promise<string> {
  await bench.press('#ruzezav-auto-voucher-generate-btn')
  await bench.ended('__ruzezavAutoVoucherGenerateRun')
  const said = bench.said('[ruzezav-auto-voucher-generate]')
  return said.findLast((text) => !text.startsWith('Error')) ?? ''
}

/**
 * Changes the portal's bills without telling the open page, whose list is then out of date.
 */
function bookElsewhere(...ids: string[]) {
  bench.state().bills = bench.state().bills.filter(({ bill_id }) => !ids.includes(bill_id))
}

for (const isRenewedBy of ['reload', 'query'] as const)
  test(`what a colleague has booked since is not sent again, after a ${isRenewedBy}`, async () => {
    bench.state().isRenewedBy = isRenewedBy
    await open()
    await bench.view.run(`{
      const work = ${WORK}.defaultView
      work.isListReady = new Promise((resolve) => work.setTimeout(resolve, 20_000))
    }`)
    bookElsewhere('D-1', 'D-2')
    assert.match(await generate(), /完成：处理 1 条，保存 1 张凭证/)

    // With no bill left the run must end with exactly this message, hence the anchors at both
    // ends.
    bookElsewhere(...bench.state().bills.map(({ bill_id }) => bill_id))
    assert.match(await generate(), /^当前列表没有符合规则的待生成单据$/)
  })

test('on a list that stays old, what may have been booked from it is left out and named', async () => {
  bench.state().isRenewedBy = 'nothing'
  // The portal stores the vouchers but answers 502, once. The next run has to leave out the two
  // bills concerned, name them and still book the third.
  bench.portal.misbehave('insertVoucherDTOList', { answer: 502, isStored: true, times: 1 })
  await open()
  assert.match(await generate(), /HTTP 502，不能确认是否已保存/)
  assert.match(await generate(), /处理 1 条，保存 1 张.*可能已保存的 2 条.*文具店\n澄阜纸业商行\n/s)
})
