/** Also as people write it: 110101 19900307 8515. */
const IDENTITY_NUMBER =
  /\b(\d{6}) ?(?:19|20)\d\d(?:0[1-9]|1[0-2])(?:0[1-9]|[12]\d|3[01]) ?\d\d(\d[\dX])\b/gi
const ACCOUNT_NUMBER = /\b(\d{4})\d{4,14}(\d{4})\b/g
/** As it stands on a bank card: 6222 0202 0011 2233 445. */
const SPACED_ACCOUNT_NUMBER = /\b(\d{4})(?: \d{4}){2,4} (\d{1,4})\b/g
/** The portal's access tokens begin with a word of its own that ends in “token”. */
const PORTAL_TOKEN = /(token)-[a-z\d-]+/gi
/** In a JSON text within another, a backslash stands before each quote. */
const NAMED_TOKEN = /(token(?:\\?["'=:\s])+)[^"',\s}]+/gi

/** Hides most of every identity number, account number and access token in a text. */
export function maskSensitiveText(text: string): string {
  return maskTokens(
    text
      .replace(IDENTITY_NUMBER, '$1********$2')
      .replace(ACCOUNT_NUMBER, '$1********$2')
      .replace(SPACED_ACCOUNT_NUMBER, '$1********$2'),
  )
}

export function maskTokens(text: string): string {
  return text.replace(PORTAL_TOKEN, '$1-***').replace(NAMED_TOKEN, '$1***')
}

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
