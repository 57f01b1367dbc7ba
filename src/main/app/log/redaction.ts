import { maskSensitiveText } from '../../../shared/masking.ts'

const SECRET_NAME = /password|passwd|secret|密码|口令/i
const SENSITIVE_NAME =
  /id_?card|card_?no|bank_?card|account|acct|token|salary|amount|tax|身份证|证件|银行卡|账号|工资|金额|实发|扣款|个税/i

const MAX_DEPTH = 8

/** A copy of `value` that may be logged: `name` is the field that holds it. */
export function redactForLog(value: unknown, name = '', depth = 0): unknown {
  if (depth > MAX_DEPTH) return '[MaxDepth]'
  if (value === null || value === undefined) return value
  if (SECRET_NAME.test(name)) return '[REDACTED]'
  if (SENSITIVE_NAME.test(name)) return redactSensitive(value, name)
  if (typeof value === 'string') return maskSensitiveText(value)
  if (typeof value !== 'object') return value
  if (Array.isArray(value)) return value.map((item) => redactForLog(item, name, depth + 1))
  return Object.fromEntries(
    Object.entries(value).map(([field, item]) => [
      maskSensitiveText(field),
      redactForLog(item, field, depth + 1),
    ]),
  )
}

function redactSensitive(value: unknown, name: string): unknown {
  if (typeof value === 'number') return '[REDACTED_NUMBER]'
  if (typeof value === 'boolean') return value
  const text = plainText(value)
  if (!text) return ''
  if (/token/i.test(name)) return '[REDACTED_TOKEN]'
  const masked = maskSensitiveText(text)
  return masked === text ? '[REDACTED]' : masked
}

function plainText(value: unknown): string {
  if (Array.isArray(value)) return value.map((item) => plainText(item ?? '')).join(',')
  return typeof value === 'object' ? '{}' : String(value)
}
