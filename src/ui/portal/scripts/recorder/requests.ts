/** Records the page's own requests. The page gets their answers untouched. */

import { hideSecrets, isPasswordName } from '../../../../shared/masking.ts'
import { messageOf } from '../../../../shared/text.ts'
import { attempt } from '../common/attempts.ts'
import { record } from './buffer.ts'

const LONGEST_PREVIEW = 2_000_000
const SENSITIVE_NAME =
  /id_?card|card_?no|bank_?card|account|acct|token|license|salary|amount|tax|身份证|证件|银行卡|账号|工资|金额|实发|扣款|个税/i

export function watchRequests() {
  const ownFetch = fetch
  window.fetch = (input, options) => {
    const request = input instanceof Request ? input : undefined
    const end = begin(
      'fetch',
      request?.url ?? input,
      options?.method ?? request?.method,
      options?.body,
    )
    const answer = ownFetch(input, options)
    answer.then(
      async (response) => {
        const text = await attempt(() =>
          response
            .clone()
            .text()
            .catch(() => undefined),
        )
        end({ status: response.status, ...describeAnswer(text) })
      },
      (error) => end({ error: messageOf(error) }),
    )
    return answer
  }

  const { prototype } = XMLHttpRequest
  const { open, send } = prototype
  const opened = new WeakMap<XMLHttpRequest, [method: string, url: unknown]>()
  prototype.open = function (method: string, url: unknown, ...rest: unknown[]) {
    opened.set(this, [method, url])
    Reflect.apply(open, this, [method, url, ...rest])
  }
  prototype.send = function (body) {
    const [method, url] = opened.get(this) ?? []
    const end = begin('xhr', url, method, body)
    const onEnd = () =>
      end({ status: this.status, ...describeAnswer(attempt(() => this.responseText) ?? '') })
    this.addEventListener('loadend', onEnd, { once: true })
    send.call(this, body)
  }
}

/** Answers the function that records the request's end. */
function begin(kind: string, url: unknown, method = 'GET', body?: unknown) {
  const startedAt = Date.now()
  const fields = {
    url: preview(url),
    method: String(method).toUpperCase(),
    reqBody: describeBody(body),
  }
  return (outcome: object) =>
    record(kind, { ...fields, ...outcome, durationMs: Date.now() - startedAt })
}

function describeAnswer(text?: string) {
  return text === undefined ? {} : { respLen: text.length, respPreview: preview(text) }
}

function describeBody(body: unknown) {
  try {
    if (body === undefined || body === null) return null
    if (body instanceof FormData)
      return {
        kind: 'formData',
        fields: [...body].map(([name, value]) => ({ name, value: describeField(name, value) })),
      }
    if (body instanceof Blob) return describeBlob(body)
    return {
      kind: body instanceof URLSearchParams ? 'urlSearchParams' : typeof body,
      text: preview(body),
    }
  } catch (error) {
    return { kind: 'unreadable', error: messageOf(error) }
  }
}

function describeField(name: string, value: FormDataEntryValue) {
  if (isPasswordName(name)) return '[REDACTED]'
  if (typeof value !== 'string')
    return SENSITIVE_NAME.test(name) ? '[REDACTED]' : describeBlob(value)
  const masked = preview(value)
  return SENSITIVE_NAME.test(name) && masked === value ? '[REDACTED]' : masked
}

function describeBlob(blob: Blob) {
  const { size, type } = blob
  return blob instanceof File
    ? { kind: 'file', name: preview(blob.name), size, type }
    : { kind: 'blob', size, type }
}

function preview(value: unknown): string {
  return hideSecrets(String(value).slice(0, LONGEST_PREVIEW))
}
