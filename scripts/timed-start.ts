/**
 * The process of the start benchmark, on the drive that its argument names. It tells its parent
 * when the real program shows its login page, and ends when the parent lets go of it.
 */
import { startProgram } from '../src/main/start/index.ts'
import { createShell } from '../src/shell/index.ts'
import type { BrowserMainWindow } from '../src/shell/main-window.ts'

const [drive] = process.argv.slice(2)
const shell = createShell([])
Object.assign(shell.folders, { businessDrive: drive, desktop: `${drive}/desktop` })
const { openMainWindow } = shell
shell.openMainWindow = async (options) => {
  const window = (await openMainWindow(options)) as BrowserMainWindow
  void window.page
    .waitForFunction(() =>
      document.querySelector('#password')?.checkVisibility({ opacityProperty: true }),
    )
    .then(() => process.send?.('shown'))
  return window
}
await startProgram(shell)
