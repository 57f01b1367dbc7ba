import { isPageAnswer } from './answers.ts'
import { request } from './requests.ts'

/** Where the portal tells who is logged in. Not every edition knows both addresses. */
export function loginPaths(): string[] {
  return [
    '/framework-engin2/userSession/user',
    `/new-framework-engin2/userSession/user?time=${Date.now()}`,
  ]
}

/** Only a login page in place of the answers says so; a request that fails or takes long does not. */
export async function isLoggedOut(): Promise<boolean> {
  for (const path of loginPaths()) {
    const text = await request(path, { timeoutMs: 5000 })
      .then((response) => (response.ok ? response.text() : ''))
      .catch(() => '')
    if (!isPageAnswer(text)) return false
  }
  return true
}

/** For a script that sends what the portal may keep: without a login it would end in doubt. */
export async function assertLoggedIn() {
  if (await isLoggedOut()) throw new Error('一体化的登录已经失效，没有发送。请重新登录后再推送')
}
