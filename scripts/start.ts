import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { text } from 'node:stream/consumers'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

const project = resolve(import.meta.dirname, '..')
// Compiled code is kept between starts: a third of a second less to wait.
export const CORE_ENVIRONMENT = {
  ...process.env,
  NODE_COMPILE_CACHE: join(project, 'node_modules/.cache/compiled'),
}

export const PROGRAM = join(project, 'src/main/start/program.ts')

export function run(startArguments: readonly string[]) {
  return runProgram(PROGRAM, startArguments)
}

/** Runs the program until it is closed, again each time it asks for a restart. */
export async function runProgram(
  program: string,
  startArguments: readonly string[],
  settings: NodeJS.ProcessEnv = {},
  { isHidden = false } = {},
) {
  prepareBrowser()
  await preparePages()
  let core: ChildProcess | undefined
  let isStopping = false
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => {
      isStopping = true
      // The program quits by itself when it is left alone.
      if (core?.connected) core.disconnect()
    })

  for (let next: readonly string[] | undefined = startArguments; next; ) {
    core = fork(program, next, {
      env: { ...CORE_ENVIRONMENT, ...settings },
      // Windows would open a console for a process whose parent has none.
      ...(isHidden && { windowsHide: true, stdio: ['ignore', 'ignore', 'pipe', 'ipc'] }),
    })
    const { farewell, errorOutput } = await endOf(core)
    if (isHidden && !farewell && !isStopping)
      throw new Error(
        `程序意外退出，已保存的数据不受影响。请重新启动；再次出现时，请把下面的内容告诉维护人员\n\n${errorOutput.slice(-1000)}`,
      )
    next = farewell?.relaunchArguments
  }
  return core?.exitCode ?? 1
}

/** A core that ends in order says so first. */
async function endOf(core: ChildProcess) {
  let farewell: { relaunchArguments?: readonly string[] } | undefined
  core.on('message', (message: typeof farewell) => {
    farewell = message
  })
  const [errorOutput] = await Promise.all([
    core.stderr ? text(core.stderr) : '',
    once(core, 'exit'),
    once(core, 'disconnect'),
  ])
  return { farewell, errorOutput }
}
