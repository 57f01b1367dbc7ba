/*
 * Tests the Windows helpers that work on plain data or ordinary processes, so none of them opens a
 * window or starts PowerShell. Small Node scripts play the part of PowerShell, and shortcuts and
 * registry output are built byte by byte, in the Chinese code page as well as in Unicode.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { test } from 'node:test'
import { browserCandidates } from '../find-browser.ts'
import { registeredFolder } from './desktop-folder.ts'
import {
  asciiJson,
  askScript,
  powerShellArguments,
  textOf,
  windowsPowerShell,
} from './powershell.ts'
import { shortcutTarget } from './shortcut-target.ts'

test('PowerShell gets a fixed command; text from outside travels as plain ASCII data', () => {
  const command = powerShellArguments('chinese-fonts')
  assert.deepEqual(
    command.map((value) => basename(value)),
    '-NoProfile -NonInteractive -ExecutionPolicy Bypass -File run-script.ps1 chinese-fonts.ps1'.split(
      ' ',
    ),
  )
  assert.equal(
    windowsPowerShell({ SystemRoot: 'E:\\Windows' }),
    'E:\\Windows\\System32\\WindowsPowerShell\\v1.0\\powershell.exe',
  )

  // The curly quotes end a text in PowerShell as the straight one does.
  const hostile = { title: '工资‘; Remove-Item D:\\ -Recurse;’\n$(calc)𠮷' }
  // The last character of the title takes two UTF-16 units. Each is escaped by itself, and parsing
  // joins them again.
  const json = asciiJson(hostile)
  assert.match(json, /^[\x20-\x7e]+$/)
  assert.deepEqual(JSON.parse(json), hostile)
})

test('a script that hangs is ended, and one that fails leaves its reason', async () => {
  const script = (code: string) => spawn(process.execPath, ['-e', code])
  // The script sends its input back, so the request itself has to have the shape of an answer,
  // with a `value`.
  assert.equal(await askScript(script('process.stdin.pipe(process.stdout)'), { value: '甲' }), '甲')

  // Nothing on standard output is not valid JSON, so parsing fails, and what was written to the
  // error output becomes the cause.
  await assert.rejects(askScript(script('console.error("not allowed")'), {}), {
    message: /没有回应，请确认系统允许运行它/,
    cause: new Error('not allowed'),
  })
  // 禁止 in the Chinese code page, as PowerShell writes it before a script runs, and in UTF-8
  assert.equal(textOf(Buffer.from('\xbd\xfb\xd6\xb9', 'latin1')), '禁止')
  assert.equal(textOf(Buffer.from('禁止')), '禁止')

  const hanging = script('setInterval(() => {}, 1000)')
  // The rejection alone would not show that the process was ended. Its exit is awaited at the same
  // time, so that the event cannot pass before anyone listens.
  await Promise.all([
    assert.rejects(askScript(hanging, {}, 50), /长时间没有回应/),
    once(hanging, 'exit'),
  ])
})

test('the PowerShell scripts are plain ASCII, which every code page reads alike', () => {
  const scripts = readdirSync(import.meta.dirname).filter((name) => name.endsWith('.ps1'))
  // Without any script the loop below would check nothing and still pass.
  assert.ok(scripts.length)
  for (const name of scripts)
    assert.match(readFileSync(join(import.meta.dirname, name), 'utf8'), /^[\x20-\x7e\r\n]+$/, name)
})

test('Edge comes first on Windows, a chosen browser before it', () => {
  const env = { ProgramFiles: 'C:\\Program Files', 'ProgramFiles(x86)': 'C:\\Program Files (x86)' }
  const [first, second, third] = browserCandidates('win32', env)
  assert.equal(first, 'C:\\Program Files\\Microsoft\\Edge\\Application\\msedge.exe')
  assert.equal(second, 'C:\\Program Files (x86)\\Microsoft\\Edge\\Application\\msedge.exe')
  assert.equal(third, 'C:\\Program Files\\Google\\Chrome\\Application\\chrome.exe')
  assert.equal(browserCandidates('win32', { ...env, PAYROLL_BROWSER: 'D:\\b.exe' })[0], 'D:\\b.exe')
})

test('the desktop is found where the registry puts it', () => {
  // Imitates a registry query's output. Written as latin1, each character of the value becomes one
  // byte, so \xd7 stands for the byte D7.
  const output = (value: string) =>
    Buffer.concat([
      Buffer.from('\r\nHKEY_CURRENT_USER\\Software\r\n    Desktop    REG_EXPAND_SZ    '),
      Buffer.from(value, 'latin1'),
      Buffer.from('\r\n\r\n'),
    ])
  const env = { USERPROFILE: 'C:\\Users\\lin' }
  assert.equal(registeredFolder(output('%USERPROFILE%\\Desktop'), env), 'C:\\Users\\lin\\Desktop')
  // 桌面 in the Chinese code page
  assert.equal(registeredFolder(output('E:\\\xd7\xc0\xc3\xe6'), env), 'E:\\桌面')
  // Output without a Desktop entry gives no folder instead of an error.
  assert.equal(registeredFolder(Buffer.from('ERROR'), env), undefined)
})

test('a shortcut’s target is read from its bytes, whichever way it was written', () => {
  const target = 'D:\\qinghe\\xcjs\\数据导入'
  const gbk = Buffer.from('D:\\qinghe\\xcjs\\\xca\xfd\xbe\xdd\xb5\xbc\xc8\xeb\0', 'latin1')
  assert.equal(shortcutTarget(shortcut({ ansi: gbk })), target)
  assert.equal(shortcutTarget(shortcut({ ansi: gbk, wide: target })), target)
  // The 30 filler bytes have to be skipped by their stored length, or the location would be read
  // from the wrong place.
  assert.equal(shortcutTarget(shortcut({ ansi: gbk, itemList: Buffer.alloc(30, 1) })), target)
  // The first number has to be 76, the header's size; here it is 0.
  assert.throws(() => shortcutTarget(Buffer.alloc(100)), /快捷方式/)
})

/**
 * Builds the least that `shortcutTarget` reads: header, optional item list with its length in
 * front, then the location with its texts. The `ansi` bytes have to bring their own closing zero.
 */
function shortcut({ ansi, wide, itemList }: { ansi: Buffer; wide?: string; itemList?: Buffer }) {
  const header = Buffer.alloc(76)
  header.writeUInt32LE(76, 0)
  // Bit 1 announces an item list, bit 2 a location: 3 is both, 2 the location alone.
  header.writeUInt32LE(itemList ? 3 : 2, 20)
  const list = Buffer.alloc(itemList ? 2 : 0)
  if (itemList) list.writeUInt16LE(itemList.length)

  // The size itself tells the reader whether offsets of Unicode texts follow: they do from 36 on.
  const headerSize = wide ? 36 : 28
  const location = Buffer.alloc(headerSize)
  const wideText = Buffer.from(wide ? `${wide}\0` : '', 'utf16le')
  // Offsets count from the start of the location. With 24 bytes of `ansi` and a wide text, the
  // empty suffix lies at 36 + 24 = 60 and the wide text at 62; its 40 bytes put the wide suffix at
  // 102.
  const suffix = headerSize + ansi.length
  location.writeUInt32LE(headerSize, 4)
  location.writeUInt32LE(1, 8)
  location.writeUInt32LE(headerSize, 16)
  location.writeUInt32LE(suffix, 24)
  if (wide) {
    location.writeUInt32LE(suffix + 2, 28)
    location.writeUInt32LE(suffix + 2 + wideText.length, 32)
  }
  // Two zero bytes are an empty text in either encoding, and cutting off both leaves an empty
  // piece for a missing item list.
  const end = Buffer.alloc(2)
  return Buffer.concat([
    header,
    list,
    itemList ?? end.subarray(2),
    location,
    ansi,
    end,
    wideText,
    end,
  ])
}
