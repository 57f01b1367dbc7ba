import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

/** For `启动.cmd`: prepares what takes a while in sight, then leaves the program to itself. */
export async function run(startArguments: readonly string[]) {
  console.log('正在启动，请稍候……')
  prepareBrowser()
  await preparePages()
  const task = [join(import.meta.dirname, 'run.js'), 'start-hidden', ...startArguments]
  const program = spawn(process.execPath, task, { detached: true, stdio: 'ignore' })
  await once(program, 'spawn')
  program.unref()
  return 0
}
