import { messageOf } from '../src/shared/text.ts'
import { windowsDialogs } from '../src/shell/windows/dialogs.ts'
import { PROGRAM, runProgram } from './start.ts'

/** Runs the program on Windows without a console; what the core could not say itself, a box says. */
export async function run(startArguments: readonly string[]) {
  try {
    return await runProgram(PROGRAM, startArguments, {}, { isHidden: true })
  } catch (error) {
    const box = { type: 'error', title: '青禾工资报账系统', buttons: ['确定'] } as const
    await windowsDialogs.showMessageBox({ ...box, message: messageOf(error) })
    return 1
  }
}
