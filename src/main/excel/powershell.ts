import { randomBytes } from 'node:crypto'
import { mkdir, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { refuseInDevIsolation } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { dataRootPath } from '../app/instance/index.ts'
import { unescapeXml } from '../workbooks/index.ts'

const ISOLATION_LABEL = 'Excel / PowerShell 自动化（工作簿可能包含外部链接）'
const BYTE_ORDER_MARK = '\uFEFF'

export const UTF8_OUTPUT = 'try { [Console]::OutputEncoding = [Text.Encoding]::UTF8 } catch {}'

/** Answers the script's output; a failure begins with the label. */
export async function runPowerShellScriptFile(script: string, label: string): Promise<string> {
  refuseInDevIsolation(ISOLATION_LABEL)
  // Without the mark, Windows PowerShell reads a script in the system's code page.
  return withScratchFile('annual-adjustment', '.ps1', BYTE_ORDER_MARK + script, (file) =>
    runPowerShell(['-NoProfile', '-ExecutionPolicy', 'Bypass', '-File', file], label, (errors) =>
      errors.trim(),
    ),
  )
}

export async function runPowerShellEncodedCommand(script: string, label: string): Promise<string> {
  refuseInDevIsolation(ISOLATION_LABEL)
  const command = ["$ProgressPreference = 'SilentlyContinue'", UTF8_OUTPUT, script].join('\n')
  const encoded = Buffer.from(command, 'utf16le').toString('base64')
  const options = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass']
  return runPowerShell(
    [...options, '-OutputFormat', 'Text', '-EncodedCommand', encoded],
    label,
    extractPowerShellError,
  )
}

/**
 * Hands data to a script in a file, for a command line is full at a few hundred people. The program
 * does not end before the work has.
 */
export function withScriptDataFile<Result>(
  purpose: 'template-fill' | 'tax-write-back',
  data: object,
  work: (dataPath: string) => Promise<Result>,
): Promise<Result> {
  return shell().quitAfterExcel(() => withScratchFile(purpose, '.json', JSON.stringify(data), work))
}

/** PowerShell also ends a quoted text at the typographic quotes. */
export function quotePowerShellString(text = ''): string {
  return `'${text.replace(/['‘’‚‛]/g, '$&$&')}'`
}

/** The last lines of the message, out of an error stream that may be serialised. */
export function extractPowerShellError(errorOutput: string): string {
  const text = errorOutput.trim()
  if (!text.startsWith('#< CLIXML')) return text
  const lines = [...text.matchAll(/<S S="Error">(.*?)<\/S>/gs)]
    .map(([, part]) => unescapeXml(part.replaceAll('_x000D_', '\r').replaceAll('_x000A_', '\n')))
    .join('')
    .split('\n')
    .map((line) => line.trim())
    .filter((line) => line && !/^(\+ |CategoryInfo|FullyQualifiedErrorId)/.test(line))
  return lines.slice(-3).join('\n') || text
}

async function runPowerShell(
  args: readonly string[],
  label: string,
  readError: (errorOutput: string) => string,
) {
  const { exitCode, output, errorOutput } = await startPowerShell(args)
  if (exitCode === 0) return output
  throw new Error(`${label}：${readError(errorOutput) || `PowerShell 退出码 ${exitCode}`}`)
}

async function startPowerShell(args: readonly string[]) {
  try {
    const ended = await shell().startPowerShell?.(args)
    if (!ended) throw new Error('本机没有 PowerShell')
    return ended
  } catch (cause) {
    throw new Error(`无法启动 PowerShell：${messageOf(cause)}`, { cause })
  }
}

async function withScratchFile<Result>(
  purpose: string,
  extension: string,
  content: string,
  work: (file: string) => Promise<Result>,
) {
  const name = `${purpose}-${now().getTime()}-${randomBytes(6).toString('hex')}${extension}`
  const file = path.join(await scratchFolder(), name)
  try {
    await writeFile(file, content)
    return await work(file)
  } finally {
    // A file that stays behind must not hide how the work ended.
    await rm(file, { force: true }).catch(() => {})
  }
}

function scratchFolder() {
  const folder = dataRootPath('临时脚本')
  return mkdir(folder, { recursive: true }).then(() => folder, tmpdir)
}
