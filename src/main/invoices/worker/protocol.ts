/** Core and parser talk over the parser's standard streams, one JSON message a line. */

import type { Readable } from 'node:stream'
import type { InvoiceParseResult, InvoiceProcessResult } from '../../../shared/invoices/parse.ts'

export interface InvoiceWorkerResults {
  process: InvoiceProcessResult
  'parse-only': InvoiceParseResult
}

export interface InvoiceWorkerRequest {
  id: string
  filePath: string
  command: keyof InvoiceWorkerResults | 'shutdown'
}

export type InvoiceWorkerReply =
  { id: string; ok: true; result: unknown } | { id?: string; ok: false; error: string }

export interface InvoiceWorkerEvent {
  event: 'ready'
}

/** Passes over blank lines. Not `node:readline`: that also ends a line at a U+2028 within JSON. */
export function onEachLine(stream: Readable, handleLine: (line: string) => void) {
  let rest = ''
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    const lines = chunk.split('\n')
    lines[0] = rest + lines[0]
    rest = lines.pop() ?? ''
    for (const line of lines) if (line.trim()) handleLine(line.trim())
  })
  stream.on('end', () => rest.trim() && handleLine(rest.trim()))
}
