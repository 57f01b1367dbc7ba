/** The process behind `callWindows`: answers one request, and is then ended. */

// First, as it counts only for windows that are opened later, and COM opens one of its own.
import './appearance.ts'

import { messageOf } from '../../../shared/text.ts'
import type { WindowsAnswer, WindowsRequest } from '../calls.ts'
import { chooseFiles } from './file-dialog.ts'
import { showMessageBox } from './message-box.ts'
import { openPath } from './open-path.ts'
import { choosePrinter } from './print-dialog.ts'
import { writeShortcut } from './shortcut.ts'
import { listPrinters, printJob } from './spooler.ts'

const calls = {
  chooseFiles,
  choosePrinter,
  listPrinters,
  openPath,
  printJob,
  showMessageBox,
  writeShortcut,
}
export type WindowsCalls = typeof calls

process.on('disconnect', () => process.exit())
process.on('message', async (request: WindowsRequest) => process.send?.(await answer(request)))

async function answer({ name, values }: WindowsRequest): Promise<WindowsAnswer> {
  try {
    const call: (...values: never[]) => unknown = calls[name]
    return { value: await call(...(values as never[])) }
  } catch (error) {
    return { error: messageOf(error) }
  }
}
