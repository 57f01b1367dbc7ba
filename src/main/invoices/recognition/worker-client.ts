import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { constants, setPriority } from 'node:os'
import path from 'node:path'
import { parseJsonRecord } from '../../../shared/json.ts'
import {
  type InvoiceWorkerRequest,
  type InvoiceWorkerResults,
  onEachLine,
} from '../worker/protocol.ts'

const USUAL_WORKER = {
  script: path.join(import.meta.dirname, '../worker/invoice-processor-worker.ts'),
  startTimeoutMs: 30_000,
  requestTimeoutMs: 300_000,
}

/** One life of the parser's process. What an ended one still says reaches no later request. */
interface Worker {
  child: ChildProcessWithoutNullStreams
  ready: PromiseWithResolvers<void>
  pending: Map<unknown, PromiseWithResolvers<unknown>>
}

/** Starts the parser at its first request, and a new one after that has ended or hung. */
export class InvoiceWorkerClient {
  private readonly options: typeof USUAL_WORKER
  private worker?: Worker
  private nextId = 1

  constructor(options: Partial<typeof USUAL_WORKER> = {}) {
    this.options = { ...USUAL_WORKER, ...options }
  }

  async process<Command extends keyof InvoiceWorkerResults>(filePath: string, command: Command) {
    this.worker ??= this.start()
    const { worker } = this
    await worker.ready.promise

    const request: InvoiceWorkerRequest = { id: String(this.nextId++), filePath, command }
    const reply = Promise.withResolvers<unknown>()
    worker.pending.set(request.id, reply)
    const timer = setTimeout(() => {
      reply.reject(new Error('后台识别超时：单张发票超过 5 分钟没有返回，已跳过并继续下一张'))
      this.kill(worker)
    }, this.options.requestTimeoutMs)
    try {
      worker.child.stdin.write(`${JSON.stringify(request)}\n`)
      return (await reply.promise) as InvoiceWorkerResults[Command]
    } finally {
      clearTimeout(timer)
      worker.pending.delete(request.id)
    }
  }

  private start(): Worker {
    const child = spawn(process.execPath, [this.options.script], { windowsHide: true })
    const worker: Worker = { child, ready: Promise.withResolvers(), pending: new Map() }
    const kill = () => this.kill(worker)
    const end = (error: Error) => {
      kill()
      process.off('exit', kill)
      for (const waiting of [worker.ready, ...worker.pending.values()]) waiting.reject(error)
    }
    const timer = setTimeout(
      () => end(new Error('后台识别 worker 启动超时')),
      this.options.startTimeoutMs,
    )
    const stopTimer = () => clearTimeout(timer)
    worker.ready.promise.then(stopTimer, stopTimer)

    // An idle parser ends with its input; one that a file keeps busy would not notice.
    process.on('exit', kill)
    child.on('error', end)
    child.on('exit', (code, signal) =>
      end(new Error(`发票处理 worker 退出 code=${code} signal=${signal}`)),
    )
    child.stdin.on('error', () => {}) // The exit that follows says more.
    onEachLine(child.stdout, (line) => takeMessage(worker, line))
    onEachLine(child.stderr, (line) =>
      console.warn('[InvoiceProcessorWorker stderr]', line.slice(0, 500)),
    )
    return worker
  }

  private kill(worker: Worker) {
    if (this.worker === worker) this.worker = undefined
    worker.child.kill('SIGKILL')
  }
}

const formWorker = new InvoiceWorkerClient()

/** In a process of its own, so that the form never waits behind the queue. */
export function parseInvoiceFileInBackground(filePath: string) {
  return formWorker.process(filePath, 'parse-only')
}

function takeMessage({ child, ready, pending }: Worker, line: string) {
  const message = parseJsonRecord(line)
  if (!message) return console.warn('[InvoiceProcessorWorker] non-json:', line.slice(0, 200))
  if (message.event === 'ready') {
    // Not before: on a busy PC each start would outlast its limit.
    lowerPriority(child.pid)
    return ready.resolve()
  }
  const reply = pending.get(message.id)
  if (message.ok) reply?.resolve(message.result)
  else reply?.reject(new Error(String(message.error || '发票处理 worker 执行失败')))
}

function lowerPriority(processId: number | undefined) {
  try {
    if (processId) setPriority(processId, constants.priority.PRIORITY_BELOW_NORMAL)
  } catch {
    // It reads just as well at the usual priority.
  }
}
