/*
 * Turns a portal response into parsed JSON or an error with a message fit for the panel. The
 * checks run from connection to HTTP status to login page to JSON.
 */
import { isPageAnswer } from '../common/answers.ts'
import { isTimeout } from '../common/requests.ts'

export const READ_LIMIT = { timeoutMs: 60_000 }

/** How the checker takes every answer of the portal. An empty one is nothing. */
export async function read(request: Promise<Response>): Promise<unknown> {
  // The body is read inside the same chain, so a connection lost halfway gets the same message as
  // one that never opened.
  const [response, text] = await request
    .then(async (answer) => [answer, await answer.text()] as const)
    .catch((cause) => {
      throw new Error(isTimeout(cause) ? '一体化长时间没有响应' : '与一体化的连接中断', { cause })
    })
  if (!response.ok) throw new Error(`HTTP ${response.status}：${text.slice(0, 120)}`)
  if (isPageAnswer(text)) throw new Error('接口返回了页面，请确认一体化登录状态')
  try {
    return text.trim() ? JSON.parse(text) : undefined
  } catch (cause) {
    throw new Error(`接口返回的内容无法识别：${text.slice(0, 120)}`, { cause })
  }
}
