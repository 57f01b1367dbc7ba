import { isUtf8 } from 'node:buffer'
import { open, stat } from 'node:fs/promises'
import path from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { messageOf } from '../../shared/text.ts'
import { isZip, packUncompressed, readCheckedArchive, WorkbookRefusal } from './archive.ts'
import { ImportFileLimits } from './limits.ts'
import { isXls, parseWorkbook, type WorkbookReadOptions } from './parse.ts'
import { fillTemplate, type TemplateFill } from './templates.ts'
import type { Workbook } from './workbook.ts'

/** What one worker is started for; exactly one of `filePath` and `buffer` is given. */
export interface WorkbookReadRequest {
  filePath?: string
  buffer?: Uint8Array
  /** The file that `buffer` was read from. */
  fileName?: string
  /** Answers the bytes of the filled workbook instead. */
  fill?: TemplateFill
  /** Answers the cell model of the second reader instead of a workbook. */
  asModel?: boolean
  options: WorkbookReadOptions
}

export type WorkbookReadResult = { ok: true; value: unknown } | { ok: false; error: string }

const request: WorkbookReadRequest = workerData
const fileName = request.fileName ?? (request.filePath && path.basename(request.filePath))
parentPort?.postMessage(await answer())

async function answer(): Promise<WorkbookReadResult> {
  try {
    return { ok: true, value: await readRequested() }
  } catch (error) {
    return { ok: false, error: messageFor(error) }
  }
}

async function readRequested(): Promise<Workbook | unknown> {
  const bytes = request.filePath
    ? await readWholeFile(request.filePath)
    : Buffer.from(request.buffer ?? [])
  if (bytes.length > ImportFileLimits.maxFileBytes) throw new WorkbookRefusal('Excel 文件过大')
  if (!bytes.length) throw new Error('文件为 0 字节')
  if (request.asModel) return readModel(bytes)
  if (request.fill) return checkAndFill(bytes, request.fill)
  const isEncodingUnknown = fileName && !request.options.codepage
  return parseWorkbook(isEncodingUnknown ? withKnownEncoding(bytes) : bytes, request.options)
}

async function readWholeFile(filePath: string): Promise<Buffer> {
  const stats = await stat(filePath)
  if (!stats.isFile() || stats.size > ImportFileLimits.maxFileBytes)
    throw new WorkbookRefusal('Excel 文件过大或不是普通文件')
  await using file = await open(filePath)
  const bytes = Buffer.alloc(stats.size)
  let length = 0
  while (length < bytes.length) {
    const { bytesRead } = await file.read(bytes, length)
    if (bytesRead === 0) break
    length += bytesRead
  }
  if (length < bytes.length || (await file.stat()).size !== bytes.length)
    throw new WorkbookRefusal('Excel 文件在读取期间发生变化')
  return bytes
}

async function readModel(bytes: Buffer): Promise<unknown> {
  const { default: excel } = await import('exceljs')
  const workbook = new excel.Workbook()
  await workbook.xlsx.load((await checkedContent(bytes)) as unknown as ArrayBuffer)
  return workbook.model
}

async function checkAndFill(bytes: Buffer, fill: TemplateFill): Promise<Buffer> {
  // The reader takes any text for a table; a template is a real workbook.
  if (!isZip(bytes) && !isXls(bytes)) throw new Error('unknown content')
  await parseWorkbook(bytes, {})
  return fillTemplate(fill, await checkedContent(bytes))
}

async function checkedContent(bytes: Buffer): Promise<Buffer> {
  return isZip(bytes) ? packUncompressed(await readCheckedArchive(bytes)) : bytes
}

/**
 * Chinese programs save text tables, csv or what they call xls, in either encoding; a byte-order mark
 * tells the reader that this one is UTF-8.
 */
function withKnownEncoding(bytes: Buffer): Buffer {
  const isText = bytes.length > 0 && !bytes.subarray(0, 1024).includes(0)
  if (!isText || isZip(bytes)) return bytes
  const text = new TextDecoder(isUtf8(bytes) ? 'utf-8' : 'gb18030').decode(bytes)
  return Buffer.from(`\uFEFF${text}`)
}

function messageFor(error: unknown): string {
  const reason = messageOf(error)
  if (error instanceof WorkbookRefusal) return reason
  const name = fileName ? `“${fileName}”` : 'Excel 文件'
  if (/password|encrypt/i.test(reason))
    return `${name}设有打开密码或工作簿保护，无法读取。请在 Excel 中取消密码；打开时不问密码的，请在“审阅”中撤销工作簿保护，或另存为新的 .xlsx 文件后再试`
  return `${name}已损坏或不是 Excel 工作簿，没有读取任何数据。请重新取得该文件后再试（${reason}）`
}
