import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

const project = resolve(import.meta.dirname, '..')
// Compiled code is kept between starts: a third of a second less to wait.
const env = { ...process.env, NODE_COMPILE_CACHE: join(project, 'node_modules/.cache/compiled') }

export function run(startArguments: readonly string[]) {
  return runProgram(join(project, 'src/main/start/program.ts'), startArguments)
}

/** Runs the program until it is closed, again each time it asks for a restart. */
export async function runProgram(
  program: string,
  startArguments: readonly string[],
  settings: NodeJS.ProcessEnv = {},
) {
  prepareBrowser()
  await preparePages()
  let core: ChildProcess | undefined
  // The program quits by itself when it is left alone.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => core?.connected && core.disconnect())

  for (let next: readonly string[] | undefined = startArguments; next; ) {
    core = fork(program, next, { env: { ...env, ...settings } })
    next = undefined
    core.on('message', (message: { relaunchArguments: readonly string[] }) => {
      next = message.relaunchArguments
    })
    await once(core, 'exit')
  }
  return core?.exitCode ?? 1
}
