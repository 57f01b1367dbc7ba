import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

const project = resolve(import.meta.dirname, '..')
const program = join(project, 'src/main/program.ts')
// Compiled code is kept between starts: a third of a second less to wait.
const env = { ...process.env, NODE_COMPILE_CACHE: join(project, 'node_modules/.cache/compiled') }

/** Runs the program until it is closed, again each time it asks for a restart. */
export async function run(startArguments: readonly string[]) {
  prepareBrowser()
  await preparePages()
  let core: ChildProcess | undefined
  // The program quits by itself when it is left alone.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => core?.connected && core.disconnect())

  for (let next: readonly string[] | undefined = startArguments; next; ) {
    core = fork(program, next, { env })
    next = undefined
    core.on('message', (message: { relaunchArguments: readonly string[] }) => {
      next = message.relaunchArguments
    })
    await once(core, 'exit')
  }
  return core?.exitCode ?? 1
}
