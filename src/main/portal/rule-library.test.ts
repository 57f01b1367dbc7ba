import assert from 'node:assert/strict'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'

const core = await startTestCore({ now: '2025-03-10T01:02:03Z' })
after(() => core.stop())
await core.login()

const file = join(core.root, '我的规则.json')
const storedRows = () => core.sql(`SELECT key, value FROM app_settings WHERE key LIKE '%-rules'`)
const ruleCount = async () => (await core.request('voucher-check-rules:get')).rules.length

async function importText(text: string) {
  writeFileSync(file, text)
  await core.queueDialogs([file])
  return core.request('rule-library:import')
}

test('an exported library comes back by import, also with a byte order mark', async () => {
  const library = await core.request('rule-library:get')
  assert.deepEqual(await storedRows(), [])
  library.voucherCheckRules.rules.length = 2
  library.autoVoucherGenerateRules.generation.summaryTemplate = '付款'
  await core.request('rule-library:set', library)
  await core.queueDialogs(file)
  await core.request('rule-library:export')
  assert.match(JSON.stringify(core.shown.at(-1)), /"规则库-v1\.0\.0-2025-03-10T01-02-\d\d\.json"/)

  await core.request('rule-library:reset')
  assert.equal(await ruleCount(), 7)
  await importText(`\uFEFF${readFileSync(file, 'utf8')}`)
  const { data } = await core.request('reimbursement:settings:getAutoVoucherGenerateRuleLibrary')
  assert.deepEqual([await ruleCount(), data.generation.summaryTemplate], [2, '付款'])
})

test('a wrong file or a failed write changes no rule', async () => {
  const before = await storedRows()
  assert.equal((await importText('{"a":1}')).reason, '文件不是统一规则库，未覆盖任何规则')
  await assert.rejects(importText('规则'), /“我的规则\.json”不是有效的 JSON 文件，未改动任何规则/)
  await core.sql(`
    CREATE TRIGGER full_disk BEFORE UPDATE ON app_settings
    WHEN NEW.key = 'auto-voucher-generate-rules' BEGIN SELECT RAISE(ABORT, 'full'); END`)
  await assert.rejects(core.request('rule-library:reset'))
  assert.deepEqual(await storedRows(), before)
})
