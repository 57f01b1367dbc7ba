/*
 * Drives the page of a started app against a capture cloud that the test itself fills, and checks
 * what the page shows, what the database holds and what the cloud keeps. The app, cloud and page
 * are shared by all three tests, so their order matters: the first empties the waiting list, and
 * the second counts on finding only its own scans there. Invoice numbers and cloud totals likewise
 * build on what ran before.
 */
import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { setTimeout as wait } from 'node:timers/promises'
import { startTestApp } from '../../../../tests/support/app.ts'
import { sampleCapture, startCaptureCloud } from '../../../../tests/support/capture-cloud.ts'
import { controlsOf, holdRequests } from '../../../../tests/support/controls.ts'

const cloud = await startCaptureCloud([
  sampleCapture(1),
  sampleCapture(2, { status: 'buyer_mismatch', buyer_name: '乙校', seller_name: '白鹭书店' }),
  // Can't come in by itself: it is refused below while it would pay the seller.
  sampleCapture(3, { verify_status: '', verify_result: { sellerBank: '澄阜银行 6200000011' } }),
])
const app = await startTestApp({ now: '2024-03-20T07:00:00', env: cloud.env })
after(() => Promise.all([app.stop(), cloud[Symbol.asyncDispose]()]))
await app.login()
await app.storeSchool()
// The second account is the one expected to be filled in. It equals the one printed on the third
// capture, so the steps below put another name in between to tell a fresh fill from a leftover.
await app.sql(`INSERT INTO bank_account (payee_name, payee_account)
  VALUES ('顾明山', '6200000010'), ('顾明山', '6200000011')`)
// Aborts an invoice paid to the seller unless its number ends in 90001. The third capture
// therefore fails in a pull, yet can be written by hand as an advance.
await app.sql(`CREATE TEMP TRIGGER refuse BEFORE INSERT ON invoice
  WHEN new.invoice_no NOT LIKE '%90001' AND new.payee_type = 'vendor'
  BEGIN SELECT RAISE(ABORT, '写入失败'); END`)
const { page } = app

const { button, press, see } = controlsOf(() => page)

test('the page pulls by itself, and what waits is written or ignored by hand', async () => {
  await page.reload()
  await press('报账业务')
  await see('101.00')
  await see('发票购方为“乙校”，与当前绑定单位不一致，已同步但不会自动入库。')
  assert.ok(await button('不自动入库').last().isDisabled())

  await press('写入发票登记')
  await see('个人垫付需要填写垫付人，或切换为直接支付')
  const account = page.getByPlaceholder('账号', { exact: true })
  const advancer = page.getByPlaceholder('垫付人/代付款')
  await page.getByText('直接支付', { exact: true }).first().click()
  // Direct payment shows the account printed on the invoice and locks the field.
  assert.deepEqual([await account.inputValue(), await account.isDisabled()], ['6200000011', true])
  await page.getByText('垫付', { exact: true }).first().click()
  // Neither the seller's account nor a colleague's stays beside another name.
  for (const [name, shown] of [
    ['沈若溪', ''],
    ['顾明山', '6200000011'],
    ['沈若溪', ''],
  ]) {
    await advancer.fill(name)
    await advancer.blur()
    assert.equal(await account.inputValue(), shown)
  }
  // The blank in front must not keep the name from matching, and the pull that follows must keep
  // both name and account.
  await advancer.fill(' 顾明山')
  await press('同步扫码发票')
  // The two that still wait make up the count: one with another buyer, one refused by the trigger.
  await see('扫码发票同步完成，拉取 2 条，入库 0 条，购方不一致 1 条，失败 1 条')
  assert.equal(await account.inputValue(), '6200000011')
  await press('写入发票登记')
  // Number 1 went to the capture that came in by itself.
  await see('已写入发票登记 #2')
  assert.partialDeepStrictEqual(await app.sql('SELECT * FROM invoice WHERE id = 2'), [
    { payee_type: 'advance', payee_name: '顾明山', payee_account: '6200000011' },
  ])

  await press('忽略')
  await see('忽略这条扫码记录？')
  // The first press opens the question, this one confirms it.
  await press('忽略')
  await page.getByRole('region', { name: '待入库' }).waitFor({ state: 'detached' })
  await press('从云端恢复')
  await see('云端恢复完成，云端历史记录 2 条，新入库 0 张')
})

test('while a scan is written the next one takes all keys, and no click unasked', async () => {
  for (const number of [4, 5, 6]) cloud.captures.push(sampleCapture(number, { verify_status: '' }))
  await press('同步扫码发票')
  const scans = page.getByRole('region', { name: '待入库' }).getByRole('listitem')
  await scans.nth(2).waitFor()
  const writeFirst = async () => {
    await scans.first().getByPlaceholder('垫付人/代付款').fill('顾明山')
    await button('写入发票登记', scans.first()).click()
  }
  // Holds the write open, so that the next scan can be filled in before the list changes.
  const release = await holdRequests(page, 'importCapture')
  await writeFirst()
  // A handle stays with this very element, while `nth(1)` means another scan once the first has
  // gone.
  const next = await scans.nth(1).elementHandle()
  await scans.nth(1).getByPlaceholder('垫付人/代付款').fill('顾明山')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Tab')
  // Empties the account that the name brought in. The reload after the write must leave it empty,
  // or the digits typed later would join the old ones.
  await page.keyboard.press('Delete')
  await release()
  await scans.nth(2).waitFor({ state: 'detached' })
  await see(/已写入发票登记/)
  // Nothing is clicked before this, so the digits arrive only if the focus came back to the same
  // field.
  await page.keyboard.type('6228480402564890018')
  assert.equal(
    await scans.first().getByPlaceholder('账号', { exact: true }).inputValue(),
    '6228480402564890018',
  )

  // Until the lines have lain still for a second.
  await wait(1000)
  // Not awaited yet: the observer has to be watching before the write below removes the scan.
  const hastyClick = next?.evaluate(
    (scan) =>
      new Promise<void>((done) => {
        const list = scan.parentElement as HTMLElement
        new MutationObserver((_, observer) => {
          // Other changes to the list also call this; only the scan's own removal counts.
          if (scan.isConnected) return
          observer.disconnect()
          const write = [...list.querySelectorAll('button')].find((it) =>
            it.textContent.includes('写入'),
          )
          // Clicks the scan that has just moved up, 250 ms after the change and so within the
          // second in which lines must lie still.
          setTimeout(() => done(write?.click()), 250)
        }).observe(list, { childList: true })
      }),
  )
  await writeFirst()
  await hastyClick
  await see(/您点到的是：澄阜县云帆文具店 ¥/)
  await press('取消')
  // Three scans less two written leave one: the hasty click led to a question, and cancelling it
  // wrote nothing.
  assert.equal(await scans.count(), 1)
})

test('a scan account is added, edited, given a new password and unbound', async () => {
  await press('扫码账号')
  await see('暂无扫码账号')
  await page.getByLabel('手机号').fill('13900000001')
  await page.getByPlaceholder('默认 135790').fill('12345')
  await press('新增账号')
  await see('密码至少 6 位')
  // Five characters were refused, but an empty field passes, since only a password that was
  // entered is checked.
  await page.getByPlaceholder('默认 135790').clear()
  await press('新增账号')
  await see('扫码账号已保存')
  await press('编辑')
  await page.getByLabel('姓名').fill('顾明山')
  await press('保存修改')
  await page.getByRole('cell', { name: '顾明山', exact: true }).last().waitFor()
  await press('重置密码')
  await page.getByLabel('新密码').fill('654321')
  await press('重置')
  await see('密码已重置')
  await press('解绑')
  await see('确定解绑 13900000001 与本单位吗？')
  await press('解绑')
  await see('已解绑')
  // Unbinding keeps the account in the cloud, with the edited name and the reset password, and
  // disables only its binding.
  assert.partialDeepStrictEqual(cloud.accounts, [
    { display_name: '顾明山', password: '654321', binding_status: 'disabled' },
  ])
})
