import assert from 'node:assert/strict'
import { test } from 'node:test'
import { OTHER_WORK_RUNS, refusalDuring } from '../../../shared/app/busy.ts'
import {
  isAnsweringRequests,
  OperationBusyError,
  runBriefly,
  runExclusiveOperation,
  runInOperationScope,
} from './operations.ts'

const busyWith = (label: string) => (error: Error) =>
  error instanceof OperationBusyError && error.message === refusalDuring(label)

test('an exclusive operation keeps others out and lets its own flow through', async () => {
  const closing = Promise.withResolvers<void>()
  const month = runExclusiveOperation('工资月结', async () => {
    await closing.promise
    return runExclusiveOperation('生成工资报表', () => runInOperationScope(() => 'closed'))
  })

  await assert.rejects(
    runInOperationScope(() => 'read'),
    busyWith('工资月结'),
  )
  await assert.rejects(
    runExclusiveOperation('同步数据', () => 'synced'),
    busyWith('工资月结'),
  )
  closing.resolve()
  assert.equal(await month, 'closed')
  assert.equal(await runInOperationScope(() => 'read'), 'read')
})

test('an exclusive operation does not start while other work runs', async () => {
  const exporting = Promise.withResolvers<void>()
  const other = runInOperationScope(() => exporting.promise)
  const close = () => runExclusiveOperation('工资月结', () => 'closed')

  await assert.rejects(close(), { message: OTHER_WORK_RUNS })
  assert.ok(isAnsweringRequests())
  exporting.resolve()
  await other
  assert.equal(await runExclusiveOperation('工资月结', isAnsweringRequests), false)
  assert.equal(await close(), 'closed')
})

test('an exclusive operation waits until a request has read what it goes on with alone', async () => {
  const reading = Promise.withResolvers<string>()
  const read = runBriefly(() => reading.promise)
  const month = runExclusiveOperation('工资月结', () => 'closed')
  reading.resolve('salaries')
  assert.deepEqual([await read, await month], ['salaries', 'closed'])
})

test('a failed exclusive operation leaves no lock behind', async () => {
  const failing = runExclusiveOperation('同步数据', () => Promise.reject(new Error('U 盘已拔出')))
  await assert.rejects(failing, { message: 'U 盘已拔出' })
  assert.equal(await runExclusiveOperation('同步数据', () => 'synced'), 'synced')
})

test('work left running by an ended request waits for exclusive operations like any other', async () => {
  const later = Promise.withResolvers<void>()
  let leftOver: Promise<string> | undefined
  await runInOperationScope(() => {
    leftOver = later.promise.then(() => runInOperationScope(() => 'late'))
  })
  await runExclusiveOperation('工资月结', async () => {
    later.resolve()
    await assert.rejects(leftOver as Promise<string>, busyWith('工资月结'))
  })
})
