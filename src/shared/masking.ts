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

const PASSWORD_NAME = /password|passwd|pwd|secret|密码|口令/i
const HIDDEN = '<password>'
/** A field's name and value in a form or address, in JSON, in JSON within JSON, and in a multipart body. */
const FIELD_FORMS = [
  /(?<=^|[?&#])(([^=&?#\s]{1,100})=)[^&]+/g,
  /("([^"\\]{1,100})"\s*:\s*)(?:"(?:[^"\\]|\\.)*"?|[\d.]+)/g,
  /(\\"([^"\\]{1,100})\\"\s*:\s*)\\"(?:\\\\\\.|\\?[^"\\])*(?:\\")?/g,
  /(name="([^"]{1,100})"\r\n\r\n)[^\r]*/g,
]

export function isPasswordName(name: string): boolean {
  return PASSWORD_NAME.test(name)
}

/** For recordings: masks also what is percent-encoded, and blanks out the values of password fields. */
export function hideSecrets(text: string, passwordNames: readonly string[] = []): string {
  const isPassword = (name: string) =>
    isPasswordName(percentDecoded(name)) || passwordNames.includes(name)
  const blankOut = (field: string, start: string, name: string) =>
    isPassword(name) ? start + (start.includes('":') ? `"${HIDDEN}"` : HIDDEN) : field
  const hide = (plain: string) =>
    maskSensitiveText(FIELD_FORMS.reduce((rest, form) => rest.replace(form, blankOut), plain))

  const decodedWhereSecret = text.replace(/[^&=\s]+/g, (value) => {
    if (!value.includes('%')) return value
    const plain = percentDecoded(value)
    const hidden = hide(plain)
    return hidden === plain ? value : hidden.replaceAll('&', '%26')
  })
  return hide(decodedWhereSecret)
}

function percentDecoded(text: string): string {
  return new URLSearchParams(`text=${text}`).get('text') ?? text
}
