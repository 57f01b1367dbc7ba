/**
 * The floor of the start benchmark: a process that only loads the browser's driver and shows an empty
 * page. It tells its parent then, and ends when the parent lets go of it.
 */
import { openBrowserWindow } from '../src/shell/browser.ts'

const [profileFolder] = process.argv.slice(2)
const look = { title: '', width: 1280, height: 820, isVisible: false }
const page = await openBrowserWindow({ ...look, profileFolder })
await page.evaluate(() => new Promise(requestAnimationFrame))
process.send?.('shown')
process.once('disconnect', () => page.context().close())
