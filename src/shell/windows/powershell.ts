import { isUtf8 } from 'node:buffer'
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { buffer, text } from 'node:stream/consumers'
import type { EndedProcess } from '../types.ts'

/** The list of fonts takes seconds. */
const LONGEST_SCRIPT_MS = 20_000

/** Excel, hidden, may wait for an answer that nobody can give. */
const LONGEST_RUN_MINUTES = 10

/**
 * Runs one of the program's own PowerShell scripts. What it works on goes in as JSON on standard
 * input and comes back the same way: text from outside never becomes part of a command or a script.
 */
export async function runPowerShell<Answer>(script: string, request: object): Promise<Answer> {
  try {
    return await askScript(spawnPowerShell(powerShellArguments(script)), request)
  } catch (error) {
    console.error(`[powershell] ${script} 失败`, error)
    throw error
  }
}

/** A failure's cause holds what the script wrote to its error output. */
export async function askScript<Answer>(
  script: ChildProcessWithoutNullStreams,
  request: object,
  limitMs = LONGEST_SCRIPT_MS,
): Promise<Answer> {
  const limit = AbortSignal.timeout(limitMs)
  const errorOutput: Buffer[] = []
  script.stderr.on('data', (chunk) => errorOutput.push(chunk))
  script.stdin.on('error', () => {
    // It ended before it had read everything; its answer says why.
  })
  script.stdin.end(asciiJson(request))

  let answer: { value: Answer; error?: string }
  try {
    const [output] = await Promise.all([
      text(script.stdout),
      once(script, 'close', { signal: limit }),
    ])
    answer = JSON.parse(output)
  } catch (failure) {
    script.kill()
    const said = textOf(Buffer.concat(errorOutput)).trim()
    throw new Error(
      limit.aborted
        ? 'Windows PowerShell 长时间没有回应，已将它停止。请稍后重试'
        : 'Windows PowerShell 没有回应，请确认系统允许运行它',
      { cause: said ? new Error(said) : failure },
    )
  }
  if (answer.error) throw new Error(answer.error)
  return answer.value
}

export async function startPowerShell(args: readonly string[]): Promise<EndedProcess> {
  const limit = AbortSignal.timeout(LONGEST_RUN_MINUTES * 60_000)
  const powershell = spawnPowerShell(args, limit)
  powershell.stdin.on('error', () => {}).end()
  try {
    const [[exitCode], output, errorOutput] = await Promise.all([
      once(powershell, 'close'),
      text(powershell.stdout),
      buffer(powershell.stderr),
    ])
    return { exitCode: exitCode ?? 1, output, errorOutput: textOf(errorOutput) }
  } catch (error) {
    if (!limit.aborted) throw error
    const errorOutput = `等了 ${LONGEST_RUN_MINUTES} 分钟仍未完成，已停止。请在任务管理器的“后台进程”里结束 Microsoft Excel，检查文件后重试`
    return { exitCode: 1, output: '', errorOutput }
  }
}

/**
 * What PowerShell says before a script has chosen UTF-8 is in the system's own code page: on the users'
 * machines the Chinese one.
 */
export function textOf(output: Buffer) {
  return new TextDecoder(isUtf8(output) ? 'utf-8' : 'gbk').decode(output)
}

function spawnPowerShell(args: readonly string[], signal?: AbortSignal) {
  return spawn(windowsPowerShell(process.env), args, {
    windowsHide: true,
    // Started from a newer PowerShell, this one would look for its own commands in that one's folders.
    env: { ...process.env, PSModulePath: undefined },
    signal,
  })
}

/** By its full path: the one of the system, whatever PATH says. */
export function windowsPowerShell({ SystemRoot = 'C:\\Windows' }: NodeJS.ProcessEnv) {
  return `${SystemRoot}\\System32\\WindowsPowerShell\\v1.0\\powershell.exe`
}

export function powerShellArguments(script: string) {
  const [launcher, file] = ['run-script', script].map((name) =>
    join(import.meta.dirname, `${name}.ps1`),
  )
  const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
  return [...options, '-File', launcher, file]
}

/** PowerShell reads its input in the system's code page; plain ASCII is the same in all of them. */
export function asciiJson(value: object) {
  return JSON.stringify(value).replace(
    /[^\x20-\x7e]/g,
    (character) => `\\u${character.charCodeAt(0).toString(16).padStart(4, '0')}`,
  )
}
