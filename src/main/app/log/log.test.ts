import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { setNow } from '../clock.ts'
import { dataRootPath } from '../instance/index.ts'
import { mirrorConsole, writeToLogOnly } from './console.ts'
import { writeLog } from './log.ts'

test('the log of the local day tells why something failed, without any number in full', async () => {
  await using _business = await openBusiness()
  setNow(new Date('2025-03-10T09:00:00'))
  const cause = new Error('找不到110101199003078515.xlsx')
  writeLog('error', '卡6222020200112233445', '保存', new Error('没有保存', { cause }), { 次数: 2 })
  const text = readFileSync(dataRootPath('logs', 'main-2025-03-10.log'), 'utf8')
  assert.match(text, /Z \[error\] \[卡6222\*{8}3445\] 保存 Error: 没有保存\n/)
  assert.match(text, /\nCaused by Error: 找不到110101\*{8}15\.xlsx\n.* \{"次数":2\}\n$/s)
})

test('once the window is open, lines go to the log and no longer to the console', async (context) => {
  await using _business = await openBusiness()
  setNow(new Date('2025-03-11T09:00:00'))
  const printed = context.mock.method(console, 'warn', () => {})
  mirrorConsole()
  console.warn('之前')
  writeToLogOnly()
  console.warn('之后')
  assert.equal(printed.mock.callCount(), 1)
  assert.match(readFileSync(dataRootPath('logs', 'main-2025-03-11.log'), 'utf8'), /之前.*之后/s)
})
