/*
 * Checks the client against small scripts that play the parser, and the real parser through its
 * input and output. The first test covers the ways a process can fail: no answer, an early exit
 * and a start that never reports ready. The second feeds lines straight to the parser, without the
 * client.
 */
import assert from 'node:assert/strict'
import { spawnSync } from 'node:child_process'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { getPriority, tmpdir } from 'node:os'
import path from 'node:path'
import { after, test } from 'node:test'
import { InvoiceWorkerClient } from './worker-client.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'invoice-worker-'))
after(() => rmSync(folder, { recursive: true }))

function scriptOf(name: string, code: string) {
  writeFileSync(path.join(folder, name), code)
  return path.join(folder, name)
}

test('a parser that hangs or dies fails its file, and the next file gets a new one', async () => {
  const script = scriptOf(
    'moody.cjs',
    `const priorityAtStart = require('node:os').getPriority()
    console.log('{"event":"ready"}')
    process.stdin.on('data', (line) => {
      const { id, filePath } = JSON.parse(line)
      if (filePath === 'die') process.exit(3)
      if (filePath !== 'hang') console.log(JSON.stringify({ id, ok: true, result: priorityAtStart }))
    })`,
  )
  // The 50 ms count from the request, which is sent after the ready message, so a slow start does
  // not use them up.
  const hasty = new InvoiceWorkerClient({ script, requestTimeoutMs: 50 })
  await assert.rejects(hasty.process('hang', 'process'), /后台识别超时/)
  const client = new InvoiceWorkerClient({ script })
  await assert.rejects(client.process('die', 'process'), /worker 退出 code=3 signal=null/)
  // A start at the lowered priority takes longer than its limit when the PC is busy.
  assert.equal(await client.process('next', 'process'), getPriority())
  // Dies in the process that replaced the first one, so its end has to be noticed as well.
  await assert.rejects(client.process('die', 'process'))

  // Reads its input but never says ready, so the request is still waiting for the start when the
  // limit ends it.
  const mute = scriptOf('mute.cjs', 'process.stdin.resume()')
  const waiting = new InvoiceWorkerClient({ script: mute, startTimeoutMs: 50 })
  await assert.rejects(waiting.process('a', 'process'), /启动超时/)
})

test('the parser answers every line with one message, and ends with its input', () => {
  // JSON leaves U+2028 unescaped, so a reader that took it for a line break would cut the request
  // in two. The content has six bytes, the fileSize expected below.
  const request = { id: 7, filePath: scriptOf('a\u2028.pdf', 'no PDF') }
  const { stdout, status } = spawnSync(
    process.execPath,
    [path.join(import.meta.dirname, '../worker/invoice-processor-worker.ts')],
    { input: `text\r\n \n${JSON.stringify(request)}\n`, encoding: 'utf8' },
  )
  // The blank line gets no answer. The last element is the empty text behind the final line break,
  // which proves that nothing else was printed.
  const [ready, invalid, reply, ...rest] = stdout.split('\n')
  assert.deepEqual(
    [ready, invalid, rest, status],
    ['{"event":"ready"}', '{"ok":false,"error":"invalid json"}', [''], 0],
  )
  const { id, result } = JSON.parse(reply)
  assert.deepEqual([id, result.fileSize, result.steps[0].status], ['7', 6, 'fail'])
})
