/*
 * Drives the sync dialog in a page of the app q, while the core p plays the other PC. The tests
 * build on one another and must run in this order: the first pairs the two, the second creates
 * conflicts and settles them, and the later ones use that pairing until the last one resets it.
 * They also share the page, so each test starts with the dialog as the one before left it.
 */
import assert from 'node:assert/strict'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestApp } from '../../../tests/support/app.ts'
import { controlsOf, endAutoSync } from '../../../tests/support/controls.ts'
import { startTestCore } from '../../../tests/support/core.ts'
import { defaultPassword } from '../../../tests/support/running-core.ts'
import { assertInStep, createFirstSyncFile, sync } from '../../../tests/support/two-pcs.ts'
import { eventually } from '../../../tests/support/waiting.ts'

/**
 * The top-level await holds back the tests until both are running.
 */
const [p, q] = await Promise.all([startTestCore(), startTestApp()])
after(() => Promise.all([p.stop(), q.stop()]))
const { page } = q
const dialog = page.getByRole('dialog', { name: '同步数据' })
const notice = page.locator('#toasts .el-alert')
const { press } = controlsOf(() => page)
/**
 * hasText matches a title anywhere in a row, so several rows can fit; first() narrows them to one.
 */
const lineOf = (title: string) => dialog.locator('.el-table__row', { hasText: title }).first()

/**
 * The first test stores it as it is; the second gives each PC an edited copy that differs in
 * total_amount.
 */
const REGISTRATION = {
  applicant_name: '王文华',
  total_amount: 180,
  lines: [{ id: 1, end_place: '省城', line_amount: 180 }],
}

test('a PC closed by half a first sync is paired in the dialog and then shows the other one’s data', async () => {
  await p.login()
  await p.storeSchool()
  await p.sql(
    `INSERT INTO travel_application_edit (server_id, application_no, registration_json) VALUES (7, 'CL-7', ?)`,
    JSON.stringify(REGISTRATION),
  )
  // The records that the second test inserts belong to this month through period_id 1.
  await p.sql(`
    INSERT INTO history_salary_periods (unit_key, year, month, row_count, salary_categories)
    VALUES ('440101', 2025, 2, 1, '[]')`)
  await p.sql(
    `INSERT INTO monthly_payroll_runs (year, month, unit_full_name) VALUES (2025, 3, '澄阜县实验小学')`,
  )
  // From here on p syncs when a test asks for it, which keeps the order of exchanges fixed.
  await p.request('sync:set-auto-settings', { enabled: false })
  const ferry = join(p.root, 'ferry')
  // The answers are used in the order of the dialogs: the package for the import, then the
  // directory for the ferry disk. The argument is evaluated first, so the package is created after
  // the rows above are stored.
  await q.queueDialogs(await createFirstSyncFile(p), ferry)
  await p.queueDialogs(ferry)
  await p.request('sync:choose-media')
  // The role of a receiver without a finished baseline is the state of an import that broke off.
  // The page then names it unfinished, while the dialog still says that nothing is initialised.
  await q.sql(`INSERT INTO sync_local_state (key, value) VALUES ('baseline_role', 'receiver')`)

  await page.getByLabel('用户名').fill('admin')
  await page.getByLabel('密码', { exact: true }).fill(defaultPassword)
  await press('立即登录')
  await press('工资数据')
  await page.getByRole('main').getByText('首次同步尚未完成').waitFor()
  await press('同步数据')
  await dialog.getByText('尚未初始化').waitFor()
  await press('本机作为接收端：导入首次同步包')
  await press('备份并导入')
  await dialog.getByText('首次基线已完成').waitFor()
  // The pattern spans two parts: the message of the core and the advice that pair appends after an
  // import.
  await dialog.getByText(/首次同步完成.+第一次推送前请先到一体化核对/).waitFor()
  await page.getByRole('main').getByText('王文华').first().waitFor()
  await page.getByText('业务操作 440101-0101').waitFor({ state: 'attached' })
  await dialog.locator('.el-switch').click()
  // Paired but still without a ferry directory, the button inside the dialog must be disabled.
  assert.ok(await dialog.getByRole('button', { name: '同步数据' }).isDisabled())
  await press('选择摆渡盘')
  await dialog.getByText('青禾数据同步').waitFor()
  // Asks the core, so that the click on the switch is known to be stored and not just displayed.
  assert.equal((await q.request('sync:get-auto-settings')).enabled, false)
})

test('conflicts of a record, a setting, a registration, a run and a month are compared and decided', async () => {
  // Both PCs change the same five things, p to 1200 and q to 90, with no sync in between. Each
  // therefore becomes a conflict.
  for (const [pc, amount] of [
    [p, 1200],
    [q, 90],
  ] as const) {
    await pc.sql('UPDATE 在职工资 SET 交通费 = ?', amount)
    await pc.request('monthly-payroll:settings:set', { remoteTownshipAllowance: amount })
    await pc.sql(
      'UPDATE monthly_payroll_runs SET salary_push_status = ?, report_fingerprint = ?',
      pc === p ? 'success' : 'failed',
      `digest-${amount}`,
    )
    const edit = { ...REGISTRATION, total_amount: amount }
    await pc.sql('UPDATE travel_application_edit SET edited_json = ?', JSON.stringify(edit))
    await pc.sql(
      `
      INSERT INTO history_salary_records
        (period_id, salary_type_id, salary_category, batch_id, batch_name, name, id_card, row_index, values_json)
      VALUES (1, '002', '事业', '001', '工资', '王文华', '999999199001010016', 0, ?)`,
      JSON.stringify({ 实发合计: amount }),
    )
  }
  // p goes first, so its 1200 is the peer's value when q syncs, and 90 is the local one.
  await sync(p)
  await press('同步数据')
  await lineOf('差旅登记').getByText('CL-7：出差人 王文华，合计 ¥1,200.00，1 条行程').waitFor()

  // Used twice, to open the month and to close it again; the loop below expects a closed row that
  // its own click opens.
  const toggleMonth = () => lineOf('2025年2月历史工资').locator('.el-table__expand-icon').click()
  await toggleMonth()
  // Its only difference can be reached: the heading does not lie over it.
  await dialog.locator('.long-table').getByText('实发合计').click()
  await toggleMonth()

  // The count equals the number of cases below. Each decision lowers it, and at zero the notice
  // must disappear.
  await endAutoSync(page, { ok: false, conflicts: 5 })
  await notice.waitFor({ state: 'attached' })

  // Title of the row, place of the comparison, and a pattern in which the local 90.00 comes before
  // the peer's 1200.00. The s flag lets a dot cross line breaks.
  const cases = [
    ['在职工资', '.details', /^王文华：.*对端内容\s*交通费\s*90\.00\s*1200\.00/s],
    ['系统设置', '.different >> nth=0', /边远乡镇补贴标准\s*90\.00\s*1200\.00/],
    ['差旅登记', '.details', /对端内容\s*总金额\s*90\.00\s*1200\.00/],
    ['工资报账记录', '.details', /报表校验码\s*本机的一份.*工资推送\s*推送失败\s*已推送/s],
    ['2025年2月历史工资', '.details', /实发合计：本机 90.00；对端 1200.00。/],
  ] as const
  for (const [title, place, shown] of cases) {
    await lineOf(title).locator('.el-table__expand-icon').click()
    await eventually(async () => shown.test(await dialog.locator(place).innerText()))
    await lineOf(title).getByRole('button', { name: '采用对端' }).click()
    await press('采用对端数据')
    await lineOf(title).waitFor({ state: 'detached' })
  }
  await notice.waitFor({ state: 'detached' })
  // Every conflict was decided for the peer, so both PCs must now hold the same data.
  await assertInStep(p, q)
})

test('the statistics on view follow a sync', async () => {
  await press('关闭')
  await press('统计分析')
  await page.getByRole('button', { name: '按民族统计' }).click()
  await page.getByRole('row', { name: /^汉族/ }).waitFor()
  await p.sql(`UPDATE 人事信息 SET 民族 = '苗族'`)
  await sync(p)
  await press('同步数据')
  // The press before opened the dialog; this click is on the button of the same name inside it.
  await dialog.getByRole('button', { name: '同步数据' }).click()
  // Nothing on the statistics page was clicked since the change, so the new row can only come from
  // the reload after the sync.
  await page.getByRole('row', { name: /^苗族/ }).waitFor()
})

test('a wipe says that it reaches the paired PC too', async () => {
  await press('关闭')
  await press('设置 / 备份')
  await page.getByRole('tab', { name: '危险操作' }).click()
  await press('清空主要业务数据')
  const question = page.getByRole('dialog', { name: '清空主要业务数据' })
  await question.getByText(/另一台的这些数据也会被清空.+先取消.+重建首次同步/).waitFor()
  // Cancelled, so the data remain for the last test, which also needs the dialog that is reopened
  // below.
  await question.getByRole('button', { name: '取消' }).click()
  await press('关闭')
  await press('同步数据')
})

test('a PC rebuilds, and makes the next first-sync file itself', async () => {
  // Puts up a notice first; otherwise its absence after the rebuild would prove nothing.
  await endAutoSync(page, { warnings: ['请先在本机删除其中一条'] })
  await press('重建首次同步')
  await press('确认重建')
  await dialog.getByText('尚未初始化').waitFor()
  assert.equal(await notice.count(), 0)
  await q.queueDialogs(join(q.root, 'first.zip'))
  await press('本机作为基准端：创建首次同步包')
  await press('创建首次同步包')
  await dialog.getByText('首次同步包已生成。').waitFor()
  // The receiver of the first test has become the base for the next pairing.
  assert.equal((await q.request('sync:get-status')).baselineRole, 'authority')
})
