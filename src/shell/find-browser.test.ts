/*
 * Checks with a fake start function in which order startFirstBrowser tries its candidates and
 * which error it ends with.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { startFirstBrowser } from './find-browser.ts'

test('a browser that does not start or is too old gives way to the next', async (context) => {
  context.mock.method(console, 'warn', () => {})
  const closed: string[] = []
  const start = async (path: string) => {
    if (path === 'broken') throw new Error('spawn failed')
    return { path, version: () => path, close: async () => void closed.push(path) }
  }
  // 'broken' throws, 119 is below 120 and gets closed, 120.0.1 parses to 120 and wins, so 130.0.1
  // is not tried.
  const started = await startFirstBrowser(start, ['broken', '119.0.1', '120.0.1', '130.0.1'])
  assert.equal(started.path, '120.0.1')
  assert.deepEqual(closed, ['119.0.1'])

  await assert.rejects(startFirstBrowser(start, ['99.0.1', 'broken']), /浏览器版本太旧（99）.*120/)
  await assert.rejects(startFirstBrowser(start, ['broken']), /浏览器没有启动/)
  await assert.rejects(startFirstBrowser(start, []), /没有找到可用的浏览器/)
})
