/*
 * Starts whole cores to see what happens when one is already running or the data folder cannot be
 * used. Cores that started are collected and stopped together at the end; a rejected start never
 * gets into that list.
 */
import assert from 'node:assert/strict'
import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { startTestCore, type TestCore, type TestCoreOptions } from '../../tests/support/core.ts'

const cores: TestCore[] = []
after(() => Promise.all(cores.map((core) => core.stop())))

async function start(options?: TestCoreOptions) {
  const core = await startTestCore(options)
  cores.push(core)
  return core
}

test('a second start brings the first window forward, the second instance runs beside it', async () => {
  const core = await start()
  const { root } = core
  await assert.rejects(startTestCore({ root }))
  // The refused start shows no message of its own; its only trace is that the first window comes
  // forward.
  assert.deepEqual(core.events, [{ event: 'window:focused', payload: undefined }])
  assert.deepEqual(core.shown, [])

  // The root is the same; the program's folder name, ending in 2, makes this the second instance
  // with its own data.
  const beside = await start({ root, executablePath: join(root, 'xinchoujisuan2', 'node') })
  assert.equal(beside.instance.displayName, '青禾工资报账系统2')
  assert.notEqual(beside.instance.dataRoot, core.instance.dataRoot)
})

test('without its business folder the program says so and creates none elsewhere', async () => {
  const root = mkdtempSync(join(tmpdir(), 'payroll-test-'))
  // A plain file under the folder's name keeps the folder from being created.
  writeFileSync(join(root, 'qinghe'), 'a file where the folder should be')
  await assert.rejects(startTestCore({ root }), (error: Error) => {
    assert.match(error.message, /青禾工资报账系统无法启动\n数据目录不可用：.*xcjs。/)
    assert.match(error.message, /程序不会自动换到别处/)
    return true
  })
})
