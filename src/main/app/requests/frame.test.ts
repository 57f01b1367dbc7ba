import assert from 'node:assert/strict'
import { after, test } from 'node:test'
import { startTestCore } from '../../../../tests/support/core.ts'

// Far from midnight, when a new log begins.
const core = await startTestCore({ now: '2025-03-10T09:00:00' })
after(() => core.stop())

async function auditOf(channel: string) {
  const lines = (await core.log()).split('\n').filter((line) => line.includes(`[ipc:${channel}]`))
  return lines.map((line) => JSON.parse(line.slice(line.indexOf('{'))))
}

test('before login only the version and the login itself are answered', async () => {
  assert.equal(await core.request('app:get-version'), '1.0.0')
  await assert.rejects(core.request('app:list-workflows'), {
    message: '当前用户缺少权限：core.read',
  })
  await assert.rejects(core.request('no:such-request'), {
    message: '接口未配置权限策略：no:such-request',
  })
})

test('a refusal at the gate leaves no trace, a failure behind it always does', async () => {
  await core.login('viewer')
  await assert.rejects(core.request('unit-settings:get'), {
    message: '当前用户缺少权限：payroll.edit',
  })
  assert.deepEqual(await auditOf('unit-settings:get'), [])

  await core.login()
  await assert.rejects(core.request('external-site-cred:set', { key: 'x', password: 'p' }))
  assert.deepEqual(await auditOf('external-site-cred:set'), [
    {
      module: 'payroll',
      action: 'external-site-cred:set',
      args: [{ key: 'x', password: '[REDACTED]' }],
    },
    {
      module: 'payroll',
      action: 'external-site-cred:set',
      success: false,
      error: '未知的外部站点',
    },
  ])
})

test('until its first full package has arrived a receiving PC shows no business data', async () => {
  await core.login()
  await core.sql(`INSERT INTO sync_local_state (key, value) VALUES ('baseline_role', 'receiver')`)
  await assert.rejects(core.request('external-sites:get'), {
    message:
      '首次同步尚未完成，业务数据不完整；请先继续导入完整同步包或恢复备份，暂不能查看、修改或生成业务数据',
  })
  assert.equal(typeof (await core.request('unit-settings:lock-state')).locked, 'boolean')
  await core.sql(`INSERT INTO sync_local_state (key, value) VALUES ('baseline_status', 'complete')`)
  assert.ok(await core.request('external-sites:get'))
})
