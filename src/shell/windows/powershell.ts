import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'

type Script = 'file-dialog' | 'message-box' | 'open-path' | 'write-shortcut'

/**
 * Runs one of the program's own PowerShell scripts. What it works on goes in as JSON on standard
 * input and comes back the same way: text from outside never becomes part of a command or a script.
 */
export async function runPowerShell<Answer>(
  script: Script,
  request: object,
  signal?: AbortSignal,
): Promise<Answer> {
  const powershell = spawn(windowsPowerShell(process.env), powerShellArguments(script), {
    windowsHide: true,
    stdio: ['pipe', 'pipe', 'ignore'],
    // Started from a newer PowerShell, this one would look for its own commands in that one's folders.
    env: { ...process.env, PSModulePath: undefined },
    signal,
  })
  const ended = once(powershell, 'close')
  powershell.stdin.on('error', () => {
    // It ended before it had read everything; its answer says why.
  })
  powershell.stdin.end(asciiJson(request))
  const output = await Promise.all([text(powershell.stdout), ended]).then(
    ([answer]) => answer,
    () => '',
  )
  if (!output) throw new Error('Windows PowerShell 没有回应，请确认系统允许运行它')
  const { value, error } = JSON.parse(output)
  if (error) throw new Error(error)
  return value
}

/** By its full path: the one of the system, whatever PATH says. */
export function windowsPowerShell({ SystemRoot = 'C:\\Windows' }: NodeJS.ProcessEnv) {
  return `${SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`
}

export function powerShellArguments(script: Script) {
  const [launcher, file] = ['run-script', script].map((name) =>
    join(import.meta.dirname, `${name}.ps1`),
  )
  const options = ['-NoProfile', '-NonInteractive', '-Sta', '-ExecutionPolicy', 'Bypass']
  return [...options, '-File', launcher, file]
}

/** PowerShell reads its input in the system's code page; plain ASCII is the same in all of them. */
export function asciiJson(value: object) {
  return JSON.stringify(value).replace(
    /[^\x20-\x7e]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}
