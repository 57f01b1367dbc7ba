/*
 * Takes, contests and releases the lock within one process, where a second call stands for a
 * second start.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { lockInstance } from './single-instance.ts'

test('one folder has one instance, which hears of every further start', async () => {
  // The process id keeps simultaneous test runs from contending for one lock.
  const folder = `/数据/${process.pid}`
  const heard = Promise.withResolvers<string>()
  const lock = await lockInstance(folder, () => heard.resolve('再次启动'))
  assert.ok(lock)
  assert.equal(await lockInstance(folder, () => {}), undefined)
  assert.equal(await heard.promise, '再次启动')

  const other = await lockInstance(`${folder}2`, () => {})
  assert.ok(other)
  other.release()

  // Once released, the same folder can be locked again.
  lock.release()
  const next = await lockInstance(folder, () => {})
  assert.ok(next)
  next.release()
})
