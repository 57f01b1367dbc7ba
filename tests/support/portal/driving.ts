/** Leads embedded views in tests, with or without the window. */

import { bundleScript } from '../../../scripts/portal-scripts.ts'
import type { ViewEvent } from '../../../src/shared/portal/views.ts'
import type { TestApp } from '../app.ts'
import type { TestCore } from '../core.ts'
import { defaultPassword } from '../running-core.ts'
import { eventually } from '../waiting.ts'

const BUSINESS_PARTITION = 'persist:integrated-portal-440101-0101'

export interface DrivenView {
  readonly id: number
  /** All that it has told the page. */
  events(): ViewEvent[]
  // biome-ignore lint/suspicious/noExplicitAny: a test knows what its script answers
  run(script: string): Promise<any>
  /** Bundles a script's entry, named from `src/ui/portal/scripts`, and runs it in the top frame. */
  // biome-ignore lint/suspicious/noExplicitAny: a test knows what its script answers
  runEntry(entry: string, inputs: unknown): Promise<any>
  /** Ends when the page has loaded, or has stayed where it is. */
  go(address: string): Promise<void>
  /** Presses the test portal's login button, if it shows. */
  logIn(): Promise<void>
}

/** A view without the window, once it has loaded. The core needs a user who may see the portal. */
export async function openView(core: TestCore, address: string, partition = BUSINESS_PARTITION) {
  const opening = { partition, address, width: 1000, height: 700, scale: 1 }
  const eventsBefore = core.events.length
  const view = driveView(
    core,
    await core.request('integration:webview-open', opening),
    eventsBefore,
  )
  await core.request('integration:webview-load', view.id)
  await eventually(() => countLoads(view))
  return view
}

/** Logs in to the program, and in its business tab to the test portal. */
export async function openPortalPage(app: TestApp, username = 'admin'): Promise<DrivenView> {
  await app.page.getByLabel('用户名').fill(username)
  await app.page.getByLabel('密码', { exact: true }).fill(defaultPassword)
  const eventsBefore = app.events.length
  await app.page.getByRole('button', { name: '立即登录' }).click()
  return logInToPortal(app, eventsBefore)
}

/** In the first view that the window opens after that many events. */
export async function logInToPortal(app: TestApp, eventsBefore: number): Promise<DrivenView> {
  const { webContentsId } = await eventually(() => viewEvents(app, eventsBefore)[0])
  const view = await viewInWindow(app, webContentsId, eventsBefore)
  await view.logIn()
  return view
}

/** A view that the window has opened, once it has loaded. Views count from 1. */
export async function viewInWindow(app: TestApp, id: number, eventsBefore = 0) {
  const view = driveView(app, id, eventsBefore)
  await eventually(() => countLoads(view))
  return view
}

function driveView(core: TestCore, id: number, eventsBefore: number): DrivenView {
  async function isLoading() {
    // The core has passed on whatever came before the answer.
    await view.run('1').catch(() => {})
    return view.events().findLast(({ kind }) => kind.startsWith('load-'))?.kind === 'load-started'
  }

  async function load(script: string) {
    // The end of a load that the page itself has begun would pass for the end of this one.
    await eventually(async () => !(await isLoading()))
    const loadsBefore = countLoads(view)
    await view.run(`void setTimeout(() => { ${script} })`)
    await eventually(() => countLoads(view) > loadsBefore)
  }

  const view: DrivenView = {
    id,
    events: () => viewEvents(core, eventsBefore).filter((event) => event.webContentsId === id),
    run: (script) => core.request('integration:webview-run', id, script),
    async runEntry(entry, inputs) {
      const file = `${import.meta.dirname}/../../../src/ui/portal/scripts/${entry}`
      return view.run(`${await bundleScript(file)}(${JSON.stringify(inputs)})`)
    },
    go: (address) => load(`location = ${JSON.stringify(address)}`),
    async logIn() {
      if ((await view.run('document.title')) === '登录') await load('document.forms[0].submit()')
    },
  }
  return view
}

function viewEvents(core: TestCore, eventsBefore: number) {
  return core.events
    .slice(eventsBefore)
    .filter(({ event }) => event === 'integration:webview-event')
    .map(({ payload }) => payload as ViewEvent & { webContentsId: number })
}

function countLoads(view: DrivenView): number {
  return view.events().filter(({ kind }) => kind === 'load-finished').length
}
