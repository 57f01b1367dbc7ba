/** Sending what the portal may keep, and telling afterwards whether it has. */

import { fromBase64 } from '../../../../shared/bytes.ts'
import { pathToSend } from '../../../../shared/portal/addresses.ts'
import { type PortalAnswer, recordOf } from './answers.ts'
import { attempt } from './attempts.ts'

/** The portal may hold the data. Any other failure of a push script means that it does not. */
export class UnknownOutcomeError extends Error {}

export interface Reply {
  status: number
  isHttpSuccess: boolean
  text: string
  /** Nothing unless the text is a JSON record. */
  answer?: PortalAnswer
}

/**
 * Lies in the storage of a push's view, which outlives its pages, until the first request that adds
 * up. Nothing but its presence proves that a script whose page has gone had sent nothing yet.
 */
export const UNSENT_MARK = 'qinghe-push-unsent'

/** From the window of the page that the interface belongs to. */
export async function sendFrom(
  view: Window,
  path: string,
  options: RequestInit = {},
): Promise<Reply> {
  const target = pathToSend(path)
  if (target !== path) sessionStorage.removeItem(UNSENT_MARK)
  const response = await view.fetch(location.origin + target, {
    credentials: 'include',
    ...options,
  })
  const text = await response.text()
  const answer = recordOf(attempt(() => JSON.parse(text)))
  return { status: response.status, isHttpSuccess: response.ok, text, answer }
}

/** As plain bytes: only those can the shell send in the browser's place, and so exactly once. */
export async function multipartPost(
  fields: [name: string, value: string | File][],
  headers: Record<string, string> = {},
): Promise<RequestInit> {
  const form = new FormData()
  for (const [name, value] of fields) form.append(name, value)
  const encoded = new Response(form)
  return {
    method: 'POST',
    headers: { ...headers, 'Content-Type': encoded.headers.get('content-type') ?? '' },
    body: await encoded.arrayBuffer(),
  }
}

export function fileOf(base64: string, name: string, type: string): File {
  return new File([fromBase64(base64)], name, { type })
}

/** Not 408: a gateway that has stopped waiting does not know what became of the request. */
export function isClearRefusal(status: number): boolean {
  return status >= 400 && status < 500 && status !== 408
}

export function outcomeOf(error: unknown) {
  return error instanceof UnknownOutcomeError ? ('unknown' as const) : ('failed' as const)
}

export function shortened(text: string, length: number): string {
  return text.length > length ? `${text.slice(0, length)}...` : text
}
