import { globSync } from 'node:fs'
import { resolve } from 'node:path'
import { startPrinter } from './test-printer.ts'
import { endWine, prepareWine, runInWine } from './wine.ts'

const project = resolve(import.meta.dirname, '..')
/** For all tests together, when Wine hangs; what is installed before them may take its time. */
const LONGEST_RUN_MS = 8 * 60_000

/** The few tests that only Windows can fail, one after the other under Wine. */
export async function run() {
  process.on('exit', endWine)
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => process.exit(1))
  prepareWine()
  const printer = await startPrinter()
  const settings = { CUPS_SERVER: printer.socket, PRINTED_JOBS: `Z:${printer.jobs}` }
  const tests = globSync('{src,tests}/**/*.windows.ts', { cwd: project })
  const end = Date.now() + LONGEST_RUN_MS
  const command = ['--test', '--test-isolation=none', '--test-force-exit', ...tests]
  for (;;) {
    const { exitCode, output } = await runInWine(command, settings, end - Date.now())
    process.stdout.write(output)
    if (Date.now() >= end) throw new Error('Windows 测试没有按时完成，已停止')
    // On a crowded machine Wine may fail to start a process.
    if (exitCode === 0 || !output.includes('spawn UNKNOWN')) return exitCode
    console.log('Wine 没有能启动一个进程，重新运行')
  }
}
