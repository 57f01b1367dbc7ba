import assert from 'node:assert/strict'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, beforeEach, describe, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../../tests/support/core.ts'
import { askReimbursement, listPushDoubts } from '../../../../tests/support/invoices.ts'
import {
  sampleRegistration,
  sampleTripLine,
  startTravelService,
} from '../../../../tests/support/travel-service.ts'
import type { ReportLine } from '../../../shared/reimbursement/batches.ts'
import type { MissingPayeeBank } from '../../../shared/travel-mobile/batch.ts'

const askTravel = (core: TestCore, action: string, ...values: unknown[]) =>
  core.request(`travel-reimb:${action}`, ...values)

// The tests here may overlap, since each has its own service and core; the long wait for a silent
// service then holds up nobody else.
describe('travel', { concurrency: true }, () => {
  test('a silent service is given up, and what is held is still listed', async () => {
    await using service = await startTravelService()
    await using core = await startTestCore({ env: service.env })
    await core.login()
    // The first list fills the cache that the later one has to fall back on.
    await askTravel(core, 'list')
    service.trouble = 'silent'
    // The promise is deliberately not awaited yet, so the next request runs while this one still
    // waits for the service.
    const list = askTravel(core, 'list')
    // What must run alone does not wait for the service.
    assert.deepEqual(await core.request('sync:list-conflicts'), [])
    const { source, offlineReason, applications } = await list
    assert.deepEqual([source, applications.length], ['cache', 1])
    assert.equal(offlineReason, `连不上差旅登记服务（${service.url}）：等待 15 秒仍没有应答`)
  })

  test('the access is remembered, the key only where it can be encrypted', async () => {
    // Header and parameter have unusual names, so a count of 1 also proves that the names were
    // remembered with the address.
    await using service = await startTravelService({ keyHeader: 'x-key', keyParameter: 'k' })
    const env = {
      ...service.env,
      PAYROLL_TRAVEL_KEY_HEADER: 'x-key',
      PAYROLL_TRAVEL_KEY_PARAMETER: 'k',
    }
    await using core = await startTestCore({ env })
    // A restart takes the given environment, and the count comes from a real call to the service.
    async function countAfterStart(options: Parameters<TestCore['restart']>[0]) {
      await core.restart(options)
      await core.login()
      return (await askTravel(core, 'test')).count
    }
    // Without any variables the access can only come from what the first start has stored.
    assert.equal(await countAfterStart({ env: {} }), 1)
    const file = path.join(core.instance.userDataRoot, 'travel-service.json')
    assert.ok(!readFileSync(file, 'utf8').includes(service.key))
    // Here the variables supply the access, so the missing encryption does not stop the call.
    assert.equal(await countAfterStart({ env, secureStorage: false }), 1)
    // After a start that could not encrypt, a start without variables finds no usable access.
    await assert.rejects(countAfterStart({ env: {} }), /尚未设置差旅登记服务的地址和访问密钥/)
    // Only the two successful counts reached the service; the last was refused before any request.
    assert.equal(service.requestCount, 2)
  })

  // These tests share one service and one database, so they must run one after another.
  describe('on one installation', { concurrency: false }, async () => {
    const service = await startTravelService()
    const core = await startTestCore({ env: service.env })
    after(() => core.stop())
    await core.login()
    await core.storeSchool()

    const ask = (action: string, ...values: unknown[]) => askTravel(core, action, ...values)
    const listed = async (filter = {}) => (await ask('list', filter)).applications
    const withHotel = (hotel_fee: number) =>
      sampleRegistration(1, {}, [sampleTripLine({ hotel_fee })])
    // Prepares for 20 March 2024; the batch number confirmed below is that date followed by 001,
    // the first of the day.
    const prepare = (ids = [70001], choices = {}) =>
      ask('prepare-reimbursement', ids, '2024-03-20', choices)
    // The prepared answer is handed back, so the core can compare what the clerk saw with what
    // holds now.
    const confirm = (prepared: object, ids = [70001]) =>
      ask('confirm-reimbursement', ids, '2024-03-20', '20240320001', prepared)
    const addBank = (payee_account: string) =>
      askReimbursement(core, 'crud:insert', 'bankAccount', {
        payee_name: '张三',
        payee_bank: '澄阜支行',
        payee_account,
      })

    // Login and school survive from test to test; only these tables and the service's state start
    // afresh. Whatever a test writes elsewhere it must remove itself.
    beforeEach(async () => {
      Object.assign(service, { applications: [sampleRegistration()], trouble: undefined })
      const tables = ['travel_application_cache', 'travel_application_edit', 'bank_account']
      for (const table of [...tables, 'reimbursement_source_item', 'reimbursement_batch'])
        await core.sql(`DELETE FROM ${table}`)
    })

    test('the first version stays, beside its correction and its void', async () => {
      await listed()
      // The service now sends another hotel fee, but the registration already held keeps its
      // 435.5.
      service.applications = [withHotel(999)]
      assert.equal((await listed())[0].total_amount, 435.5)
      const [{ sync_uid }] = await core.sql('SELECT sync_uid FROM travel_application_edit')
      assert.equal(sync_uid, '74726176656c65646974000000011171')

      // The corrected hotel fee raises the total by 50, from 435.5 to 485.5, while the first
      // version stays readable beside it. The id is accepted as text here and as a number below.
      const saved = await ask('save-edit', '70001', withHotel(250))
      assert.deepEqual(
        [saved.total_amount, saved.registration_original.total_amount],
        [485.5, 435.5],
      )
      // With the edit discarded, the void answers with the first total again.
      await ask('discard-edit', 70001)
      assert.equal((await ask('delete', 70001)).total_amount, 435.5)
      // A voided registration is still listed, and month and keyword filter it like others.
      assert.equal((await listed({ month: '2024-03', keyword: '岳麓' }))[0].status, 'voided')
      assert.deepEqual(await listed({ month: '2024-04' }), [])
      await assert.rejects(ask('save-edit', 70001, saved), /已作废，不能修改或报账/)
      await assert.rejects(prepare(), /已不属于未报账状态/)
    })

    test('a failed call fails only an empty list, and never tells the key', async () => {
      // Each trouble has its own message: a refusal quotes the request with the key masked after
      // the equals sign, a reply without JSON gives the HTTP status, and a broken connection is
      // reported as unreachable.
      const reasons = {
        fails: /^查询失败 .*=\*\*\*$/,
        'no JSON': /HTTP 502/,
        'hangs up': /^连不上/,
      }
      for (const [trouble, message] of Object.entries(reasons)) {
        Object.assign(service, { trouble })
        // Nothing is held after the clean start, so there is no cache to show and the failure
        // reaches the caller.
        await assert.rejects(listed(), { message })
      }
      // One to three characters may stand between the words, so a separator written as a percent
      // code is found too.
      assert.doesNotMatch(await core.log(), /sample.{1,3}travel/)
    })

    test('one bad row fails the whole pull, or the whole list', async () => {
      // An id of 0 is invalid; the first registration is still good.
      service.applications.push(sampleRegistration(2, { id: 0 }))
      await assert.rejects(listed(), /差旅登记编号无效，无法接收/)
      // The good row was not kept either: a pull is stored whole or not at all.
      assert.deepEqual(await core.sql('SELECT id FROM travel_application_edit'), [])
      service.applications.pop()
      await listed()
      // From here on the rows can only come from what this PC holds.
      service.trouble = 'no JSON'
      await core.sql('UPDATE travel_application_edit SET registration_json = NULL')
      assert.equal((await listed()).length, 1, 'received again from the cache')
      // A broken edit is reported with its registration number, not silently skipped.
      await core.sql(`UPDATE travel_application_edit SET edited_json = '{'`)
      await assert.rejects(listed(), /差旅登记 70001 的本地内容损坏/)
    })

    test('a batch is confirmed once, as it was shown, and frees its lines when reverted', async () => {
      await listed()
      // With no bank account on file, the payee is reported with bank and account blank.
      assert.deepEqual((await prepare()).missingBanks, [
        { payeeName: '张三', payeeBank: '', payeeAccount: '' },
      ])
      await addBank('6228001')
      // This answer is made before the edit, so its amount is out of date when it is confirmed.
      const outdated = await prepare()
      await ask('save-edit', 70001, withHotel(250))
      await assert.rejects(confirm(outdated), /已改变，请重新生成报账表/)
      const prepared = await prepare()
      await assert.rejects(
        confirm({ importPath: path.join(core.root, 'a.xlsx') }),
        /不在允许的目录/,
      )
      // The same registration twice in one batch would pay it twice.
      await assert.rejects(confirm({}, [70001, 70001]), /不能重复报账/)

      // Confirming must not depend on the prepared workbook still being there; a file has to exist
      // again afterwards.
      rmSync(prepared.importPath)
      // Two clicks at once must give one batch. Which of them wins is not fixed, so the outcomes
      // are sorted before comparing.
      const clicks = await Promise.allSettled([confirm(prepared), confirm(prepared)])
      assert.deepEqual(clicks.map(({ status }) => status).sort(), ['fulfilled', 'rejected'])
      const lines = await core.sql(
        'SELECT amount, dept_eco_class, summary, remark FROM reimbursement_source_item',
      )
      // One line was stored, not two, and with the corrected 485.5. The values come in the order
      // of the selected columns.
      assert.deepEqual(lines.map(Object.values), [
        [485.5, '30211', '支付差旅费', '同行：李四、王五；培训'],
      ])
      const [{ import_path }] = await core.sql('SELECT import_path FROM reimbursement_batch')
      assert.ok(existsSync(import_path))
      assert.equal((await listed())[0].batch_no, '20240320001')
      await assert.rejects(ask('delete', 70001), /已进入报账批次 20240320001/)

      // The other PC's changes arrive without a conflict: they are in another table.
      const arrive = (change: string) => core.sql(`UPDATE travel_application_edit SET ${change}`)
      const doubts = () => listPushDoubts(core, '20240320001')
      const marker = path.join(core.instance.userDataRoot, 'last-business-restore.json')
      // The journey was registered on 19 March.
      for (const [day, isNamed] of [
        [18, false],
        [19, true],
      ] as const) {
        // A restore on 18 March lies before the registration and does not name the payee; one on
        // 19 March does.
        writeFileSync(marker, JSON.stringify({ restoredAt: `2024-03-${day}T08:00:00.000Z` }))
        assert.equal((await doubts()).join().endsWith('\n张三'), isNamed)
      }
      // Without the marker the doubts are empty again, so the next ones come from the changed
      // registration alone.
      rmSync(marker)
      assert.deepEqual(await doubts(), [])
      // Dropping the edit brings back 435.5, while the batch keeps the 485.5 it was confirmed
      // with.
      await arrive('edited_json = NULL')
      assert.match((await doubts())[0], /CL20240001 金额已改为 435\.50，本批是 485\.50。/)
      await arrive(`voided_at = '2024-03-20'`)
      assert.match((await doubts())[0], /^“张三”的差旅登记 CL20240001 已作废/)
      // A voided registration cannot be prepared, so the void must go before the last step.
      await arrive('voided_at = NULL')

      await askReimbursement(core, 'reimbursement:revertBatch', '20240320001', 'ok')
      // The reverted registration can be prepared again, but the number 001 is not given out a
      // second time.
      assert.equal((await prepare()).batchNo, '20240320002')
    })

    test('a batch is refused for what the portal could not pay', async () => {
      // A name made only of a separator counts as missing, so the message falls back to the
      // registration's code.
      service.applications.push(sampleRegistration(2, { applicant_name: '、', total_amount: 0 }))
      await listed()
      // All problems come in one message, numbered by row, so the clerk need not find them one at
      // a time.
      await assert.rejects(prepare([70001, 70002], { 70001: '办公费' }), {
        message:
          '第1行(张三)记账科目只能选择“差旅费”或“培训费”；第2行(CL20240002)缺姓名；第2行(CL20240002)金额无效',
      })
    })

    test('of several accounts the clerk chooses one, and for namesakes one for each journey', async () => {
      service.applications.push(sampleRegistration(2))
      await listed()
      await addBank('6228001')
      await addBank('6228002')
      const ids = [70001, 70002]
      const choicesOf = async () =>
        (await prepare(ids)).missingBanks.map(({ choice }: MissingPayeeBank) => [
          choice?.registrationIds,
          choice?.accounts.map(({ payeeAccount }) => payeeAccount),
        ])
      // The account added last is offered first.
      const known = ['6228002', '6228001']
      // One person with two journeys gets a single choice that covers both.
      assert.deepEqual(await choicesOf(), [[ids, known]])
      // Two people in service share the name but not the identity number. The wide space in the
      // name does not keep it from matching, so each journey now needs its own choice.
      for (const idCard of ['1', '2'])
        await core.sql(
          `INSERT INTO 人事信息 (姓名, 身份证号码, 人员状态) VALUES ('张　三', ?, '在职')`,
          idCard,
        )
      assert.deepEqual(await choicesOf(), [
        [[70001], known],
        [[70002], known],
      ])
      // The chosen accounts are keyed by registration id. Number-like keys keep ascending order,
      // which matches the order of the rows.
      const accounts = { 70001: '6228001', 70002: '6228002' }
      const { detailRows } = await ask('prepare-reimbursement', ids, '2024-03-20', {}, accounts)
      assert.deepEqual(
        detailRows.map(({ payeeAccount }: ReportLine) => payeeAccount),
        Object.values(accounts),
      )
      // The clean-up before each test leaves this table alone, so the namesakes are removed here.
      await core.sql(`DELETE FROM 人事信息 WHERE 姓名 = '张　三'`)
    })
  })
})
