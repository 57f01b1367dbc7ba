import { existsSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { Worker } from 'node:worker_threads'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import {
  assertBufferWithinImportLimit,
  assertFileWithinImportLimit,
  ImportFileLimits,
} from './limits.ts'
import type { WorkbookReadOptions } from './parse.ts'
import { fillTemplate, type TemplateFill } from './templates.ts'
import type { Workbook } from './workbook.ts'
import type { WorkbookReadRequest, WorkbookReadResult } from './worker.ts'

const MAX_WORKERS = 2
const WORKER_HEAP_MB = 512
/** For short-lived values, of which the reader makes millions; less room means more pauses. */
const WORKER_SCRATCH_MB = 192
const workerScript = new URL('./worker.ts', import.meta.url)

let runningWorkers = 0
const waitingReads: (() => void)[] = []

/** Reads a workbook from outside in a worker, so that a hostile one can neither freeze nor fill us. */
export async function readExternalWorkbook(
  filePath: string,
  options: WorkbookReadOptions = {},
): Promise<Workbook> {
  await assertFileWithinImportLimit(guardDevIsolatedPath(filePath), 'Excel 文件')
  return (await runWorkbookWorker({ filePath, options })) as Workbook
}

export async function readWorkbookBuffer(
  data: Uint8Array | string,
  options: WorkbookReadOptions = {},
): Promise<Workbook> {
  const isText = typeof data === 'string' && options.type !== 'base64'
  const buffer = typeof data === 'string' ? Buffer.from(data, isText ? 'utf8' : 'base64') : data
  assertBufferWithinImportLimit(buffer, 'Excel 文件')
  const codepage = options.codepage ?? (isText ? 65001 : undefined)
  return (await runWorkbookWorker({ buffer, options: { ...options, codepage } })) as Workbook
}

/** For a file whose bytes the caller keeps or hashes: these very bytes are read. */
export async function readCapturedWorkbook(
  fileName: string,
  buffer: Uint8Array,
  options: WorkbookReadOptions = {},
): Promise<Workbook> {
  return (await runWorkbookWorker({ fileName, buffer, options })) as Workbook
}

/** A template is a workbook from outside like any other. Without one the layout is built anew. */
export async function fillWorkbookTemplate(fill: TemplateFill, filePath?: string): Promise<Buffer> {
  if (!filePath) return fillTemplate(fill)
  await assertFileWithinImportLimit(guardDevIsolatedPath(filePath), 'Excel 文件')
  return Buffer.from((await runWorkbookWorker({ filePath, fill, options: {} })) as Uint8Array)
}

/** Puts the cell model of an xlsx into `target.model`; `excelCellToValue` reads its cells. */
export async function readWorkbookModel(filePath: string, target: { model?: unknown }) {
  await assertFileWithinImportLimit(guardDevIsolatedPath(filePath), 'Excel 文件')
  target.model = await runWorkbookWorker({ filePath, asModel: true, options: {} })
}

async function runWorkbookWorker(request: WorkbookReadRequest): Promise<unknown> {
  await takeSlot()
  try {
    if (!existsSync(fileURLToPath(workerScript))) throw new Error('缺少工作簿解析组件')
    return await readInWorker(request)
  } finally {
    releaseSlot()
  }
}

async function readInWorker(request: WorkbookReadRequest): Promise<unknown> {
  const { promise, resolve, reject } = Promise.withResolvers<unknown>()
  const worker = new Worker(workerScript, {
    workerData: request,
    resourceLimits: {
      maxOldGenerationSizeMb: WORKER_HEAP_MB,
      maxYoungGenerationSizeMb: WORKER_SCRATCH_MB,
    },
  })
  worker.once('message', (result: WorkbookReadResult) =>
    result.ok ? resolve(result.value) : reject(new Error(result.error)),
  )
  worker.once('error', (error) => reject(workerFailure(error)))
  worker.once('exit', (code) => reject(new Error(`工作簿解析任务异常退出：${code}`)))
  const timer = setTimeout(
    () => reject(new Error('工作簿解析超时，已终止后台任务')),
    ImportFileLimits.readTimeoutMs,
  )
  try {
    return await promise
  } finally {
    clearTimeout(timer)
    await worker.terminate()
  }
}

function workerFailure(error: unknown): Error {
  if ((error as NodeJS.ErrnoException).code === 'ERR_WORKER_OUT_OF_MEMORY')
    return new Error('Excel 文件内容过多，内存不足以读取。请拆分后再试', { cause: error })
  return error instanceof Error ? error : new Error(String(error))
}

function takeSlot(): Promise<void> | undefined {
  if (runningWorkers === MAX_WORKERS) return new Promise((start) => waitingReads.push(start))
  runningWorkers += 1
}

/** The slot passes straight to the read that waits longest. */
function releaseSlot() {
  const next = waitingReads.shift()
  if (next) next()
  else runningWorkers -= 1
}
