import assert from 'node:assert/strict'
import { test } from 'node:test'
import { maskSensitiveText } from '../../../shared/masking.ts'
import { redactForLog } from './redaction.ts'

const texts: [text: string, logged: string][] = [
  ['身份证110101199003078515有误', '身份证110101********15有误'],
  ['11010119900307851x', '110101********1x'],
  ['卡号6222020200112233445。', '卡号6222********3445。'],
  ['身份证 110101 19900307 8515', '身份证 110101********15'],
  ['卡号 6222 0202 0011 2233 445', '卡号 6222********445'],
  ['2023 2024 2025', '2023 2024 2025'],
  ['110101901307851', '1101********7851'],
  ['电话13800138000', '电话13800138000'],
  ['12345678901234567890123', '12345678901234567890123'],
  ['A110101199003078515', 'A110101199003078515'],
  ['{"accessToken": "abc.def", "page": 2}', '{"accessToken": "***", "page": 2}'],
  [String.raw`"{\"token\":\"abc\"}"`, String.raw`"{\"token\":\"***"}"`],
  ['refresh_token=abc;', 'refresh_token=***'],
  ['ticket TOKEN-9a-8B7c ok', 'ticket TOKEN-*** ok'],
]
for (const [text, logged] of texts)
  test(`“${text}” is logged as “${logged}”`, () => assert.equal(maskSensitiveText(text), logged))

test('sensitive fields hide their values by kind', () => {
  const row = {
    姓名: '张三',
    实发: 5120.5,
    账号: '6222020200112233445',
    开户账号说明: '农行\n卡',
    accountClosed: false,
    accessToken: 'abc',
    salary: { 基本工资: 3000 },
    idCards: ['110101199003078515', '110101199003078523'],
    备注: '',
    '110101199003078515': { 岗位: '教师' },
  }
  assert.deepEqual(redactForLog(row), {
    姓名: '张三',
    实发: '[REDACTED_NUMBER]',
    账号: '6222********3445',
    开户账号说明: '[REDACTED]',
    accountClosed: false,
    accessToken: '[REDACTED_TOKEN]',
    salary: '[REDACTED]',
    idCards: '110101********15,110101********23',
    备注: '',
    '110101********15': { 岗位: '教师' },
  })
})

test('a password is never logged, not even one that looks like an account number', () => {
  for (const password of ['secret', '110101199003078515', 'my card 6222020200112233445', 246810])
    assert.deepEqual(redactForLog([{ username: 'admin', password }]), [
      { username: 'admin', password: '[REDACTED]' },
    ])
  assert.deepEqual(redactForLog({ 登录密码: '246810' }), { 登录密码: '[REDACTED]' })
})

test('records nested too deeply are cut off', () => {
  let value: unknown = '张三'
  for (let depth = 0; depth < 9; depth++) value = { next: value }
  assert.match(JSON.stringify(redactForLog(value)), /^(\{"next":){9}"\[MaxDepth\]"/)
})
