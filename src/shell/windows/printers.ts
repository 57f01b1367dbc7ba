import { fork } from 'node:child_process'
import { join } from 'node:path'
import type { Printer } from '../../shared/print/printers.ts'
import type { PrinterJob, Printers } from '../printing/types.ts'
import { runPowerShell } from './powershell.ts'

export type SpoolerRequest = { kind: 'list' } | { kind: 'print'; job: PrinterJob }
export type SpoolerAnswer = { value?: unknown; error?: string }

interface DialogAnswer {
  printerName: string | null
  copies: number
  /** Counted from 1; 0 for all pages. */
  firstPage: number
  lastPage: number
}

const longestListMs = 30_000
/** A printer that writes files asks for their name within this time. */
const longestJobMs = 15 * 60_000

export const windowsPrinters: Printers = {
  list: () => askSpooler<Printer[]>({ kind: 'list' }, longestListMs),

  async choose() {
    const { printerName, copies, firstPage, lastPage } = await runPowerShell<DialogAnswer>(
      'print-dialog',
      {},
    )
    if (!printerName) return undefined
    const pageRanges = firstPage ? [{ from: firstPage - 1, to: lastPage - 1 }] : undefined
    return { printerName, copies, pageRanges }
  },

  send: (job) => askSpooler({ kind: 'print', job }, longestJobMs),
}

/** In a process of its own: the calls block, and a printer's driver may hang or crash. */
function askSpooler<Value>(request: SpoolerRequest, timeout: number): Promise<Value> {
  const spooler = fork(join(import.meta.dirname, 'spooler-process.ts'), {
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'pipe', 'ipc'],
    timeout,
  })
  let complaints = ''
  spooler.stderr?.on('data', (text) => {
    complaints = (complaints + text).slice(-2000)
  })
  return new Promise((resolve, reject) => {
    const fail = (cause: unknown) =>
      reject(new Error('系统的打印服务没有回应，请检查打印机和打印队列后重试', { cause }))
    spooler.on('error', fail)
    spooler.on('close', (code) => fail(`exit code ${code}: ${complaints}`))
    spooler.on('message', ({ value, error }: SpoolerAnswer) => {
      if (error) reject(new Error(error))
      else resolve(value as Value)
      spooler.kill()
    })
    spooler.send(request)
  })
}
