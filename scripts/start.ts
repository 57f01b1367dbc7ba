import { fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

const program = join(import.meta.dirname, '../src/main/program.ts')

/** Runs the program until it is closed, again each time it asks for a restart. */
export async function run(startArguments: readonly string[]) {
  prepareBrowser()
  await preparePages()
  let next: readonly string[] | undefined = startArguments
  let exitCode = 0
  while (next) {
    const core = fork(program, next)
    next = undefined
    core.on('message', (message: { relaunchArguments: readonly string[] }) => {
      next = message.relaunchArguments
    })
    const end = () => core.kill()
    process.on('SIGINT', end).on('SIGTERM', end).on('SIGHUP', end)
    ;[exitCode] = await once(core, 'exit')
  }
  return exitCode ?? 1
}
