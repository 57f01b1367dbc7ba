/** What it costs to install all tools again into ten frames, against the first installation. */

import { installInAllFrames } from '../../src/ui/portal/installer.ts'
import { startTestApp } from '../../tests/support/app.ts'
import { openPortalPage, openView } from '../../tests/support/portal/driving.ts'
import { startTestPortal } from '../../tests/support/portal/index.ts'
import { eventually } from '../../tests/support/waiting.ts'
import { median, report, timeOf } from '../measure.ts'

const CHANNEL = 'integration:exec-in-all-frames'
/** Seven tools, the first of which sends its refresh ahead. */
const SCRIPT_COUNT = 8
/**
 * The floor for the divisor at the end: a first time of 600 ms would allow only 200 ms, so 300 ms
 * count instead, while 1,500 ms allow 500 ms.
 */
const ALWAYS_FINE_MS = 300

await using portal = await startTestPortal()
await using app = await startTestApp({ env: { PAYROLL_PORTAL_HOST: portal.host } })

// The scripts are those that the portal page itself sends.
const codes = new Set<string>()
// Has to listen before the portal page is opened, or the scripts sent on opening would be missed.
app.page.on('request', (request) => {
  const body = request.postData() ?? ''
  if (!decodeURIComponent(request.url()).includes(CHANNEL) && !body.includes(CHANNEL)) return
  // The callback visits keys at every depth, so the place of the code within the body does not
  // matter. The set drops repeats and keeps the order of arrival.
  JSON.parse(body, (key, value) =>
    key === 'code' && codes.size < SCRIPT_COUNT ? codes.add(value) : value,
  )
})
await openPortalPage(app)
await eventually(() => codes.size === SCRIPT_COUNT)

const view = await openView(app, `${portal.origin}/portal/home`)
// Resolves when all seven frames have loaded, so that the installation does not meet half-loaded
// documents.
await view.run(`Promise.all(Array.from({ length: 7 }, () => new Promise((onload) =>
  document.body.append(Object.assign(document.createElement('iframe'), { onload, src: '/pdf-viewer' })))))`)

/**
 * The split rests on the order of arrival: the refresh was sent first.
 */
const [refresh, ...tools] = codes
const runInAllFrames = (code: string) => app.request(CHANNEL, { webContentsId: view.id, code })

async function installAll() {
  for (const [index, code] of tools.entries())
    await installInAllFrames(
      { runInAllFrames },
      { name: '', code, refresh: index ? undefined : refresh },
    )
}

/**
 * Must stay ahead of the loop, since only one installation can be the first.
 */
const firstMs = await timeOf(installAll)
const againMs: number[] = []
for (let round = 0; round < 5; round++) againMs.push(await timeOf(installAll))
report(
  'installing the tools again ÷ a third of the first time, or 300 ms',
  median(againMs) / Math.max(firstMs / 3, ALWAYS_FINE_MS),
  1,
)
