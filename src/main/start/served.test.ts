import assert from 'node:assert/strict'
import { test } from 'node:test'
import { IPC_POLICIES } from '../../shared/requests/index.ts'
import { listServedChannels } from '../app/requests/frame.ts'
import { registerAppIpc } from './ipc.ts'

test('every request is answered', () => {
  registerAppIpc()
  assert.deepEqual(listServedChannels().sort(), [...IPC_POLICIES.keys()].sort())
})

test('the rights of all requests add up', () => {
  const policies = [...IPC_POLICIES.values()]
  const { payroll, reimbursement, core, automation } = Object.groupBy(policies, (row) => row.module)
  const { sensitive, internal, restricted } = Object.groupBy(policies, (row) => row.sensitiveLevel)
  assert.deepEqual(
    [payroll, reimbursement, core, automation].map((rows) => rows?.length),
    [113, 57, 55, 13],
  )
  assert.deepEqual(
    [sensitive, internal, restricted].map((rows) => rows?.length),
    [121, 72, 45],
  )
  assert.equal(policies.filter((row) => row.audit).length, 152)
})
