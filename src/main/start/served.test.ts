import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Permission } from '../../shared/app/permissions.ts'
import { IPC_POLICIES } from '../../shared/requests/index.ts'
import { listServedChannels } from '../app/requests/frame.ts'
import { registerAppIpc } from './ipc.ts'

test('every request is answered', () => {
  registerAppIpc()
  assert.deepEqual(listServedChannels().sort(), [...IPC_POLICIES.keys()].sort())
})

test('what wipes, restores, closes, pairs or pays needs the right to do so', () => {
  const channelsOf = (permission: Permission) =>
    [...IPC_POLICIES].filter(([, policy]) => policy.permission === permission).map(([it]) => it)
  const needed: Partial<Record<Permission, string[]>> = {
    'system.admin': [
      'system:wipe-all',
      'backup:restore-full',
      'sync:create-initial-package',
      'sync:import-initial-package',
      'sync:reset',
      'sync:resolve-conflict',
    ],
    'payroll.manage': [
      'recycle-bin:restore-batch',
      'monthly-payroll:delete-run',
      'monthly-payroll:archive-run',
      'monthly-payroll:cancel-month-close',
      'insurance-assessment:result-action',
    ],
    'reimbursement.submit': [
      'travel-reimb:confirm-reimbursement',
      'reimbursement:reimbursement:prepareBatchPackage',
      'reimbursement:reimbursement:confirmBatch',
      'reimbursement:reimbursement:listPushDoubts',
      'reimbursement:reimbursement:prepareBatchImportPush',
      'reimbursement:reimbursement:markBatchImportPushResult',
      'reimbursement:reimbursement:revertBatch',
    ],
  }
  for (const [permission, channels] of Object.entries(needed))
    assert.deepEqual(channelsOf(permission as Permission).sort(), channels.sort())
})

test('the rights of all requests add up', () => {
  const policies = [...IPC_POLICIES.values()]
  const { payroll, reimbursement, core, automation } = Object.groupBy(policies, (row) => row.module)
  const { sensitive, internal, restricted } = Object.groupBy(policies, (row) => row.sensitiveLevel)
  assert.deepEqual(
    [payroll, reimbursement, core, automation].map((rows) => rows?.length),
    [115, 60, 55, 13],
  )
  assert.deepEqual(
    [sensitive, internal, restricted].map((rows) => rows?.length),
    [123, 75, 45],
  )
  assert.equal(policies.filter((row) => row.audit).length, 153)
})
