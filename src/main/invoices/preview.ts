/*
 * Answers requests for a file whose address has the host `local`, the path `/file` and the file's
 * own path in the parameter `p`. Method and address are checked first, then the path is resolved
 * to the real file, whose type, folder, readability and size are tested before any of it is
 * streamed. Whatever throws on the way becomes a 400.
 */
import { createReadStream } from 'node:fs'
import { access, constants, realpath, stat } from 'node:fs/promises'
import path from 'node:path'
import { Readable } from 'node:stream'
import { shell } from '../app/environment.ts'
import { dataOutputPath, resolveCheckedPath } from '../app/instance/index.ts'
import { invoiceFileRoots, isInsideAnyRoot } from '../reimbursement/index.ts'

/**
 * Also the list of what may be shown: an extension without an entry here is refused with 403.
 */
const SAFE_FILE_MIME_TYPES: Record<string, string> = {
  '.pdf': 'application/pdf',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.bmp': 'image/bmp',
  '.webp': 'image/webp',
  '.tif': 'image/tiff',
  '.tiff': 'image/tiff',
}
const MAX_PREVIEW_BYTES = 100 * 1024 * 1024

/** Lets the pages show the pictures and PDFs of the business folders, and no other file. */
export function registerSafeFileProtocol() {
  shell().answerSafeFiles((request) =>
    serveSafeFile(request).catch(() => new Response('文件不可预览', { status: 400 })),
  )
}

async function serveSafeFile({ url, method }: Request): Promise<Response> {
  const address = new URL(url)
  if (method !== 'GET' && method !== 'HEAD') return new Response(null, { status: 405 })
  if (address.host !== 'local' || address.pathname !== '/file')
    return new Response(null, { status: 403 })

  // Links are resolved before the checks, so extension and folder are those of the file that will
  // be read, not of a link to it.
  const file = await realpath(resolveCheckedPath(address.searchParams.get('p')))
  const type = SAFE_FILE_MIME_TYPES[path.extname(file).toLowerCase()]
  if (!type || !isInsideAnyRoot(file, await safeFilePreviewRoots()))
    return new Response('Forbidden', { status: 403 })
  await access(file, constants.R_OK)
  const facts = await stat(file)
  // A folder named like a picture passes the test of its extension and is stopped here.
  if (!facts.isFile() || facts.size > MAX_PREVIEW_BYTES) return new Response(null, { status: 413 })

  const headers = {
    'Content-Type': type,
    'Content-Length': String(facts.size),
    'X-Content-Type-Options': 'nosniff',
    'Cache-Control': 'no-store',
  }
  // HEAD gets the same headers, but no stream is opened for it.
  const body = method === 'GET' ? (Readable.toWeb(createReadStream(file)) as ReadableStream) : null
  return new Response(body, { headers })
}

/** With links resolved, as the file's path is. A folder that is missing holds nothing. */
function safeFilePreviewRoots(): Promise<string[]> {
  const roots = [...invoiceFileRoots(), dataOutputPath()]
  return Promise.all(roots.map((root) => realpath(root).catch(() => root)))
}
