import { fork } from 'node:child_process'
import { join } from 'node:path'
import type { WindowsCalls } from './native/process.ts'

type CallName = keyof WindowsCalls
type Answer<Name extends CallName> = Awaited<ReturnType<WindowsCalls[Name]>>
export type WindowsRequest = { name: CallName; values: unknown[] }
export type WindowsAnswer = { value?: unknown; error?: string }

const WAITS_FOR_USER = undefined
const NO_PRINTING = '系统的打印服务没有回应，请检查打印机和打印队列后重试'

/** The time after which a call is ended, and what is said when it has no answer. */
const CALLS: Record<CallName, [limitMs: number | undefined, silence: string]> = {
  showMessageBox: [WAITS_FOR_USER, '系统没有打开提示框，请检查杀毒软件是否拦截了程序，然后重试'],
  chooseFiles: [WAITS_FOR_USER, '系统没有打开选择文件的窗口，请重试'],
  choosePrinter: [WAITS_FOR_USER, '系统没有打开选择打印机的窗口，请重试'],
  listPrinters: [30_000, NO_PRINTING],
  // A printer that writes files asks for their name within this time.
  printJob: [15 * 60_000, NO_PRINTING],
  openPath: [30_000, '系统长时间没有打开它，请重试'],
  writeShortcut: [30_000, '系统没有写好快捷方式'],
}

/**
 * Calls Windows in a process of its own: the call blocks, and a printer's driver or what others have
 * hung into the file dialogs may crash. Windows ends that process together with this one.
 */
export async function callWindows<Name extends CallName>(
  name: Name,
  values: Parameters<WindowsCalls[Name]>,
  signal?: AbortSignal,
): Promise<Answer<Name>> {
  try {
    return (await answerOf({ name, values }, signal)) as Answer<Name>
  } catch (error) {
    if (!signal?.aborted) console.error(`[windows] ${name} 失败`, error)
    throw error
  }
}

function answerOf(request: WindowsRequest, signal?: AbortSignal): Promise<unknown> {
  const [timeout, silence] = CALLS[request.name]
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  const fail = (cause: unknown) => reject(new Error(silence, { cause }))
  try {
    const caller = fork(join(import.meta.dirname, 'native/process.ts'), {
      execArgv: [],
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
      windowsHide: true,
      timeout,
      signal,
    })
    let complaints = ''
    caller.stderr?.on('data', (text) => {
      complaints = (complaints + text).slice(-2000)
    })
    caller.on('error', fail)
    caller.on('close', (code) => fail(`exit code ${code}: ${complaints}`))
    caller.on('message', ({ value, error }: WindowsAnswer) => {
      if (error) reject(new Error(error))
      else resolve(value)
      caller.kill()
    })
    caller.send(request)
  } catch (cause) {
    // A virus scanner or a rule of the office may forbid the process.
    fail(cause)
  }
  return promise
}
