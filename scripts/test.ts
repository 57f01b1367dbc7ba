import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join, resolve } from 'node:path'
import { prepareBrowser } from './browser.ts'
import { preparePages } from './pages.ts'

const project = resolve(import.meta.dirname, '..')

/** All checks and tests, or only the test files that are named. */
export async function run(files: readonly string[]) {
  prepareBrowser()
  if (!files.length) {
    const checks = await Promise.all([
      runTool('vue-tsc/bin/vue-tsc.js', '--noEmit'),
      runTool('@biomejs/biome/bin/biome', 'ci'),
    ])
    if (checks.some((exitCode) => exitCode !== 0)) return 1
  }
  await preparePages()
  // A failed test may leave its program running; it must not hold up the others. The time is for
  // a test that hangs: on a crowded machine the longest sound one has needed over two minutes.
  const limits = ['--test-force-exit', '--test-timeout=300000']
  return runNode('--test', ...limits, ...(files.length ? files : ['{src,tests}/**/*.test.ts']))
}

function runTool(file: string, ...values: string[]) {
  return runNode(join('node_modules', file), ...values)
}

async function runNode(...values: string[]): Promise<number> {
  const node = spawn(process.execPath, values, { cwd: project, stdio: 'inherit' })
  const [exitCode] = await once(node, 'exit')
  return exitCode ?? 1
}
