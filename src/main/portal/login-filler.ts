export interface Login {
  /** The unit's code, where the site asks for one. */
  code: string
  username: string
  password: string
}

/**
 * Runs in an outside site's frame, so it can use nothing from outside itself. It waits two minutes
 * for the form, overwrites nothing and leaves the login button to the user.
 */
export function fillLogin({ code, username, password }: Login): 'filled' | 'pending' {
  const CODE_HINT = /统一社会信用代码|单位编号|机构编号|单位编码/
  const USER_HINT = /证件号码|移动电话|手机号|身份证/
  const RETRY_MS = 500
  const MOST_RETRIES = 241

  function isOpenForInput(input: HTMLInputElement) {
    const { width, height } = input.getBoundingClientRect()
    return input.offsetParent && width > 0 && height > 0 && !input.disabled && !input.readOnly
  }

  function fill(input: HTMLInputElement | undefined, value: string) {
    if (!input || !value || input.value) return
    // Past the setter that a page's framework puts on the element, or it would notice no change.
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, value)
    for (const type of ['input', 'change']) input.dispatchEvent(new Event(type, { bubbles: true }))
  }

  function attempt(): boolean {
    const inputs = [...document.querySelectorAll('input')].filter(isOpenForInput)
    const hinted = (hint: RegExp) =>
      inputs.find(({ placeholder, name, id }) => hint.test(`${placeholder} ${name} ${id}`))
    const passwordField = inputs.find(({ type }) => type === 'password')
    if (!passwordField) return false
    if (passwordField.value) return true
    const fieldBefore = inputs
      .slice(0, inputs.indexOf(passwordField))
      .findLast(({ type }) => ['text', 'tel', 'email'].includes(type))

    if (code) {
      const codeField = hinted(CODE_HINT)
      // The site shows its personal login, which the unit's data must stay out of.
      if (!codeField) return false
      fill(codeField, code)
    }
    fill((code && hinted(USER_HINT)) || fieldBefore, username)
    fill(passwordField, password)
    return true
  }

  if (attempt()) return 'filled'
  let retries = 0
  const timer = setInterval(() => {
    retries += 1
    if (attempt() || retries >= MOST_RETRIES) clearInterval(timer)
  }, RETRY_MS)
  return 'pending'
}
