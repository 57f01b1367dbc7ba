/*
 * Checks how PowerShell is called and how its errors are read, without running it: the shell's
 * `startPowerShell` is replaced by functions that answer with fixed results. Quoting and error
 * extraction are tested on plain text alone.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { dataRootPath } from '../app/instance/index.ts'
import {
  extractPowerShellError,
  quotePowerShellString,
  runPowerShellEncodedCommand,
  runPowerShellScriptFile,
} from './powershell.ts'

test('no quote ends a quoted text', () => {
  // PowerShell takes curly single quotes for quotes too, so each kind is doubled, not only the
  // straight one.
  assert.deepEqual(
    ["O'Brien", '表‘终’', '‚‛$x', undefined].map((text) => quotePowerShellString(text)),
    ["'O''Brien'", "'表‘‘终’’'", "'‚‚‛‛$x'", "''"],
  )
})

test('a serialised error gives its last three lines of message', () => {
  // The two lines starting with a plus sign and the blank one drop out; of the remaining four, the
  // last three are kept. Entities are decoded once: `&amp;lt;` becomes `&lt;`, not `<`.
  const lines = ['一', '二', '&lt;三&gt;', '+ throw', '    + CategoryInfo : x', '&amp;lt;四', ' ']
  const stream = lines.map((line) => `<S S="Error">${line}_x000D__x000A_</S>`).join('')
  assert.equal(extractPowerShellError(`#< CLIXML\r\n<Objs>${stream}</Objs>`), '二\n<三>\n&lt;四')
  assert.equal(extractPowerShellError(' #< CLIXML\n<Objs/> '), '#< CLIXML\n<Objs/>')
  assert.equal(extractPowerShellError('+ 原样\n'), '+ 原样')
})

test('a script file is run with its mark and deleted however it ends', async () => {
  await using business = await openBusiness()
  const run = () => runPowerShellScriptFile('脚本', '写入失败')
  await assert.rejects(run(), { message: '无法启动 PowerShell：本机没有 PowerShell' })

  // The fifth argument is the script's path. It is read here, during the run, because the file is
  // gone afterwards.
  business.shell.startPowerShell = async (args) => ({
    exitCode: 0,
    output: `${args.slice(0, -1).join(' ')} ${readFileSync(args[4], 'utf8')}`,
    errorOutput: '',
  })
  // Windows PowerShell reads a script without the leading byte order mark in the system's code
  // page, which would garble Chinese text.
  assert.equal(await run(), '-NoProfile -ExecutionPolicy Bypass -File \uFEFF脚本')
  business.shell.startPowerShell = async () => ({
    exitCode: 1,
    output: '',
    errorOutput: '坏了\r\n',
  })
  await assert.rejects(run(), { message: '写入失败：坏了' })
  // Empty after a failed start, a success and a failing exit code.
  assert.deepEqual(readdirSync(dataRootPath('临时脚本')), [])

  Object.assign(business.shell, { isPackaged: false })
  for (const runner of [runPowerShellScriptFile, runPowerShellEncodedCommand])
    await assert.rejects(runner('', ''), /开发隔离模式已禁用外部业务操作：Excel \/ PowerShell/)
  Object.assign(business.shell, { isPackaged: true })
})
