import { isPageAnswer } from './answers.ts'
import { request } from './requests.ts'

/** In an address or on a page. An edition may lead to its start page where it knows no answer. */
export const LOOKS_LIKE_LOGIN = /\/login|\/sso|passport|signin|password|登[录陆]/i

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
    const isLogin = await request(path, { timeoutMs: 5000 })
      .then(async (response) => response.ok && isLoginPage(response.url, await response.text()))
      .catch(() => false)
    if (!isLogin) return false
  }
  return true
}

/** For a script that sends what the portal may keep: without a login it would end in doubt. */
export async function assertLoggedIn() {
  if (await isLoggedOut()) throw new Error('一体化的登录已经失效，没有发送。请重新登录后再推送')
}

function isLoginPage(address: string, text: string): boolean {
  return isPageAnswer(text) && LOOKS_LIKE_LOGIN.test(address + text) && !/退出|注销/.test(text)
}
