/*
 * Checks both ways of driving a test core: through the object that `startTestCore` answers, and as
 * a separate program that reads JSON lines. The first test takes one core through two
 * installations and two dates and looks for the row it stored. The second sends one call at a
 * time, then several at once, and ends when the program closes its output.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { test } from 'node:test'
import { startTestCore } from './core.ts'

test('a core keeps its data over a restart, and follows the set clock', async () => {
  await using core = await startTestCore({ now: '2025-03-10T09:00:00' })
  assert.equal((await core.login()).displayName, '系统管理员')
  await core.sql('INSERT INTO app_settings (key, value) VALUES (?, ?)', '测试', '留下')

  await core.restart({ now: '2025-04-01T00:10:00', executablePath: 'D:\\qinghe\\xcjs2\\a.exe' })
  assert.equal(core.instance.id, 'copy2')
  // An option given as `undefined` still replaces the earlier path, so this returns to the
  // installation that holds the row. The clock is not named and stays in April.
  await core.restart({ executablePath: undefined })
  assert.deepEqual(await core.sql('SELECT value FROM app_settings WHERE key = ?', '测试'), [
    { value: '留下' },
  ])
  assert.match(await core.log(), /^2025-0[34]-/)
  await assert.rejects(core.request('app:get-summary'), { message: '当前用户缺少权限：core.read' })
})

test('other programs drive a core line by line', async () => {
  const program = spawn(process.execPath, [join(import.meta.dirname, 'core.ts')])
  const answers = createInterface({ input: program.stdout })[Symbol.asyncIterator]()
  const call = async (id: number, name: string, ...args: unknown[]) => {
    program.stdin.write(`${JSON.stringify({ id, call: name, args })}\n`)
    return JSON.parse((await answers.next()).value as string)
  }

  assert.equal((await call(0, 'sql', 'SELECT 1')).ok, false)
  assert.equal((await call(1, 'start', { packaged: true })).ok, true)
  assert.deepEqual(await call(2, 'logs'), { id: 2, ok: false, error: 'Unknown call: logs' })
  assert.equal((await call(2, 'instance')).value.id, 'main')
  assert.deepEqual(await call(3, 'request', 'app:get-version'), { id: 3, ok: true, value: '1.0.0' })
  const refused = await call(4, 'request', 'app:get-summary')
  assert.deepEqual(refused, { id: 4, ok: false, error: '当前用户缺少权限：core.read' })
  const lineSeparator = await call(5, 'sql', "SELECT 'a\u2028b' AS text")
  assert.deepEqual(lineSeparator.value, [{ text: 'a\u2028b' }])

  const lines = [
    { id: 6, call: 'login' },
    { id: 7, call: 'request', args: ['app:list-workflows'] },
    { id: 8, call: 'stop' },
  ]
  // All three go out before any answer is read. The request waits for the login, and the stop
  // waits for both, so the answers come in the order 6, 7, 8.
  program.stdin.write(lines.map((line) => `${JSON.stringify(line)}\n`).join(''))
  for (const { id } of lines) {
    const answer = JSON.parse((await answers.next()).value as string)
    assert.deepEqual([answer.id, answer.ok], [id, true])
  }
  program.stdin.end()
  assert.equal((await answers.next()).done, true)
})
