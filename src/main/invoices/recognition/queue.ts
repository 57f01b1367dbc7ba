/*
 * Works through invoice files one at a time and reports to the main window. enqueue() accepts a
 * path and starts pump() if none is running; pump() empties the queue, and processOne() turns a
 * failure into a result, so the next file still gets its turn. Progress messages are gathered by a
 * timer, while the result of a file is sent as soon as it is there. The counts run on over
 * successive files until the queue has been idle for a while.
 */
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type {
  EnqueueAnswer,
  InvoiceFileResult,
  InvoiceQueueProgress,
} from '../../../shared/invoices/intake.ts'
import { messageOf } from '../../../shared/text.ts'
import { outsideAnyRequest } from '../../app/requests/index.ts'
import { mainWindow } from '../../app/window/index.ts'
import { recognizeInvoiceFile } from './pipeline.ts'

const PROGRESS_THROTTLE_MS = 200
const PAUSE_BETWEEN_FILES_MS = 500
const IDLE_RESET_MS = 2000

let processor: InvoiceProcessingQueue | undefined

export function getInvoiceProcessor(): InvoiceProcessingQueue {
  processor ??= new InvoiceProcessingQueue()
  return processor
}

/** Recognises one file after another, and tells the page how far it is and how each ended. */
class InvoiceProcessingQueue {
  private readonly queue: string[] = []
  private inflight?: string
  private done = 0
  private total = 0
  private isRunning = false
  private progressTimer?: NodeJS.Timeout
  private idleTimer?: NodeJS.Timeout

  enqueue(filePath: string): EnqueueAnswer {
    if (!filePath) return { accepted: false, reason: 'filePath 为空' }
    // Covers the waiting files and the one being read. A path that is finished may be queued
    // again.
    if (filePath === this.inflight || this.queue.includes(filePath))
      return { accepted: false, reason: '已在队列' }
    this.queue.push(filePath)
    this.total += 1
    this.emitProgress()
    if (!this.isRunning) void outsideAnyRequest(() => this.pump())
    return { accepted: true }
  }

  private async pump() {
    // Set before the first await, so files that arrive during the work join this loop instead of
    // starting a second one.
    this.isRunning = true
    // Otherwise the reset of the last run could set the counts to zero in the middle of this one.
    // A file that comes within the two seconds adds to the old counts: after 3 of 3 the page sees
    // 3 of 4.
    clearTimeout(this.idleTimer)
    while (this.queue.length) {
      await this.processOne(this.queue.shift() as string)
      if (this.queue.length) await wait(PAUSE_BETWEEN_FILES_MS)
    }
    this.isRunning = false
    this.flushProgress()
    this.idleTimer = setTimeout(() => {
      this.done = this.total = 0
      this.flushProgress()
    }, IDLE_RESET_MS)
  }

  private async processOne(filePath: string) {
    this.inflight = filePath
    this.emitProgress()
    const result = await recognizeInvoiceFile(filePath).catch((error): InvoiceFileResult => {
      console.error('[invoice] 识别失败:', filePath, error)
      return { filePath, status: 'error', reason: messageOf(error) }
    })
    this.inflight = undefined
    this.done += 1
    mainWindow()?.send('invoice:processItemDone', result)
    this.emitProgress()
  }

  private emitProgress() {
    // The first change starts the timer and later ones join it. The numbers are read when it
    // fires, so the message carries the latest state.
    this.progressTimer ??= setTimeout(() => this.flushProgress(), PROGRESS_THROTTLE_MS)
  }

  private flushProgress() {
    // A direct call also cancels a waiting message, which would only repeat the same numbers.
    clearTimeout(this.progressTimer)
    this.progressTimer = undefined
    const { queue, inflight, done, total } = this
    const progress: InvoiceQueueProgress = {
      queued: queue.length,
      inflight: inflight ? 1 : 0,
      done,
      total,
      ...(inflight && { currentName: path.basename(inflight) }),
    }
    mainWindow()?.send('invoice:processProgress', progress)
  }
}
