import { join } from 'node:path'
import type { Browser, BrowserContext } from 'playwright-core'
import type { SecureStorage } from '../types.ts'
import { keepCookies } from './cookies.ts'
import { type GuardedPage, guardBrowser } from './guard.ts'
import { sendPaymentsOnce } from './send-once.ts'
import { openUnseenBrowser } from './unseen-browser.ts'

const PERSISTENT = 'persist:'

export interface PartitionSurroundings {
  profilesFolder(): string
  secureStorage: SecureStorage
  /** Tests answer the outside sites' addresses here. */
  prepareContext?(context: BrowserContext): Promise<unknown>
}

/** A browser session: its cookies, its storage and the views that share them. */
export interface Partition {
  readonly context: BrowserContext
  /** That of an ordinary browser. */
  readonly userAgent: string
  /** Its views by target id. */
  readonly pages: Map<string, GuardedPage>
  storeCookies(): Promise<void>
}

export function isPersistent(name: string): boolean {
  return name.startsWith(PERSISTENT)
}

/** Starts a partition's own browser. Without `persist:` nothing of it is left when it ends. */
export async function openPartition(
  name: string,
  scale: number,
  { profilesFolder, secureStorage, prepareContext }: PartitionSurroundings,
): Promise<Partition> {
  const folderName = name.slice(PERSISTENT.length).replace(/[^\w-]/g, '_')
  const profileFolder = isPersistent(name) ? join(profilesFolder(), folderName) : undefined
  const context = await openUnseenBrowser(profileFolder, scale)
  try {
    const pages = new Map<string, GuardedPage>()
    const { userAgent } = await guardBrowser(context.browser() as Browser, pages)
    context.on('page', async (page) => {
      // A blank pop-up fetches nothing, so the guard never meets it.
      if (await page.opener()) await page.close().catch(() => {})
    })
    await sendPaymentsOnce(context)
    await prepareContext?.(context)
    const storeCookies = profileFolder
      ? await keepCookies(context, join(profileFolder, 'kept-cookies'), secureStorage)
      : async () => {}
    return { context, userAgent, pages, storeCookies }
  } catch (error) {
    await context.browser()?.close()
    throw error
  }
}

export async function closePartition({ context, storeCookies }: Partition) {
  await storeCookies()
  await context.browser()?.close()
}
