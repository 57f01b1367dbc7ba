import { readFile } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'

const pagesFolder = resolve(import.meta.dirname, '../../dist')

const contentTypes: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
}

/** Scripts come only from the program itself: text shown as markup by mistake can't run any. */
const contentPolicy = [
  "default-src 'self' safe-file: data: blob:",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "base-uri 'none'",
  "form-action 'none'",
].join('; ')

/** Answers a file of the built pages by its path within the pages' origin. */
export function answerPageFile(path: string): Promise<Response> {
  const file = join(pagesFolder, path === '/' ? 'index.html' : decodeURIComponent(path))
  return file.startsWith(pagesFolder + sep) ? answerFile(file) : answerMissing()
}

export async function answerFile(file: string): Promise<Response> {
  const type = contentTypes[extname(file)]
  const content = type ? await readFile(file).catch(() => undefined) : undefined
  if (!type || !content) return answerMissing()
  return new Response(content, {
    headers: { 'content-type': type, 'content-security-policy': contentPolicy },
  })
}

async function answerMissing() {
  return new Response('', { status: 404 })
}
