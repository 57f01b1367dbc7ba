import { readFile, rename, writeFile } from 'node:fs/promises'
import type { BrowserContext } from 'playwright-core'
import type { SecureStorage } from '../types.ts'

const LOOK_AFTER_MS = 200

/**
 * The browser forgets cookies without an expiry when it ends, and a login is such a cookie. So they
 * are put back here, and stored encrypted as they change. Answers the function that stores them now.
 */
export async function keepCookies(context: BrowserContext, file: string, storage: SecureStorage) {
  if (!(await storage.isAvailable())) return async () => {}
  let stored = ''
  let storing = Promise.resolve()
  let timer: NodeJS.Timeout | undefined

  async function storeChanges() {
    const cookies = await context.cookies().catch(() => undefined)
    const text = JSON.stringify(cookies)
    if (!cookies || text === stored) return
    await writeFile(`${file}.tmp`, await storage.encrypt(text))
    await rename(`${file}.tmp`, file)
    stored = text
  }

  function store() {
    clearTimeout(timer)
    timer = undefined
    storing = storing
      .then(storeChanges)
      .catch((error) => console.warn('[views] 网站的登录状态没有保存', error))
    return storing
  }

  try {
    await context.addCookies(JSON.parse(await storage.decrypt(await readFile(file))))
  } catch {
    // None yet, or those of another user or PC: the site asks for a login.
  }
  context.on('response', () => {
    timer ??= setTimeout(store, LOOK_AFTER_MS).unref()
  })
  return store
}
