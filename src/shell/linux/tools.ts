import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** Runs a tool of the system and answers what it wrote, untranslated. */
export async function runTool(name: string, values: readonly string[], input?: Uint8Array) {
  const running = promisify(execFile)(name, values, {
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
    timeout: 20_000,
    maxBuffer: 2 * 1024 * 1024,
  })
  running.child.stdin?.on('error', () => {
    // It ended before it had read everything; its own error says why.
  })
  running.child.stdin?.end(input)
  return (await running).stdout
}
