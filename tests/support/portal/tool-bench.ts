/** A tool in the test portal's frames, with its waits hurried and its alerts written down. */

import { after, afterEach, before } from 'node:test'
import { bundleScript } from '../../../scripts/portal-scripts.ts'
import { startTestCore, type TestCore } from '../core.ts'
import { inventSchool } from '../school.ts'
import { eventually } from '../waiting.ts'
import type { Area } from './area.ts'
import { type DrivenView, openView } from './driving.ts'
import { startTestPortal, type TestPortal } from './index.ts'

/** The page in the work frame, as the top frame reaches it. */
export const WORK = 'frames[0].frames[0].document'

/** Sets up one portal, core and view for the tests of a file; `area` is as new after each test. */
export function useToolBench<State extends object>(entry: string, area: Area<State>) {
  let bundle: string
  const bench = {
    portal: undefined as unknown as TestPortal,
    core: undefined as unknown as TestCore,
    view: undefined as unknown as DrivenView,
    state: () => bench.portal.of(area),
    async open(address: string, inputs: object) {
      await bench.view.go('/portal/home')
      await bench.view.run(`new Promise((resolve) => {
        const frame = frames[0].document.querySelector('iframe')
        Object.assign(frame, { onload: () => resolve(), src: ${JSON.stringify(address)} })
      })`)
      await bench.install(inputs)
    },
    async install(inputs: object) {
      const code = `(${hurry})(); ${bundle}(${JSON.stringify(inputs)})`
      await bench.core.request('integration:exec-in-all-frames', {
        webContentsId: bench.view.id,
        code,
      })
    },
    press: (selector: string) => bench.view.run(`${WORK}.querySelector('${selector}').click()`),
    /** Once the run whose mark this is has ended. */
    ended: (mark: string) => eventually(() => bench.view.run(`window.${mark} === false`)),
    alerts: (): Promise<string[]> => bench.view.run('window.alerts'),
    /** The status texts of the tool since its page was opened. */
    said(marker: string): string[] {
      const events = bench.view.events()
      return events
        .slice(events.findLastIndex(({ kind }) => kind === 'navigated'))
        .flatMap((event) =>
          event.kind === 'console' && event.text.startsWith(marker)
            ? event.text.slice(marker.length + 1)
            : [],
        )
    },
  }

  before(async () => {
    bundle = await bundleScript(`${import.meta.dirname}/../../../src/ui/portal/scripts/${entry}`)
    bench.portal = await startTestPortal()
    bench.core = await startTestCore({ env: { PAYROLL_PORTAL_HOST: bench.portal.host } })
    await bench.core.login()
    bench.view = await openView(bench.core, `${bench.portal.origin}/portal/login`)
    await bench.view.logIn()
  })
  afterEach(() => {
    bench.portal.behave()
    Object.assign(bench.state(), area.invent(inventSchool()))
  })
  after(async () => {
    await bench.core?.stop()
    await bench.portal?.stop()
  })
  return bench
}

/** Every wait ends almost at once, and the clock jumps as if it had lasted. */
function hurry() {
  if (Reflect.has(window, 'alerts')) return
  const alerts: string[] = Reflect.get(top ?? window, 'alerts') ?? []
  const [realNow, realTimeout] = [Date.now, setTimeout]
  let aheadMs = 0
  Date.now = () => realNow() + aheadMs
  Object.assign(window, {
    alerts,
    alert: (text: string) => alerts.push(text),
    setTimeout(work: () => void, ms = 0) {
      const dueAt = Date.now() + ms
      return realTimeout(() => {
        aheadMs += Math.max(dueAt - Date.now(), 0)
        work()
      }, ms / 100)
    },
  })
}
