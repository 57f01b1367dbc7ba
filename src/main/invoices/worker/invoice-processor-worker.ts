/** The parser's own process: a hostile file can freeze or fill it, but never the core. */

import { Console } from 'node:console'
import { parseJsonRecord } from '../../../shared/json.ts'
import { messageOf } from '../../../shared/text.ts'
import { parseInvoiceFile, processInvoiceFile } from './invoice-file.ts'
import { type InvoiceWorkerEvent, type InvoiceWorkerReply, onEachLine } from './protocol.ts'

/**
 * Bound before process.exit is replaced below, since shutdown still needs the real one.
 */
const exit = process.exit.bind(process)

// Whatever a library prints must not get between the messages.
globalThis.console = new Console(process.stderr)
// Without a listener, a write error on a closed pipe would become an uncaught exception, whose
// report writes to stderr again.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
// A library that exits with anything but 0, even without a code, is reported and the process goes
// on.
process.exit = ((code) =>
  code === 0 ? exit(0) : report(`process.exit(${code}) 被拦截，worker 继续运行`)) as typeof exit
process.on('uncaughtException', (error) => report(`${error.message}\n${error.stack}`))
process.on('unhandledRejection', (error) => report(messageOf(error)))
onEachLine(process.stdin, answer)
// Sent last, when the handlers and the reading of stdin are in place.
send({ event: 'ready' })

async function answer(line: string) {
  const request = parseJsonRecord(line)
  if (!request) return send({ ok: false, error: 'invalid json' })
  if (request.command === 'shutdown') exit(0)
  const id = String(request.id || '')
  // A command other than shutdown and parse-only gets the full processing.
  const read = request.command === 'parse-only' ? parseInvoiceFile : processInvoiceFile
  try {
    send({ id, ok: true, result: await read(String(request.filePath ?? '')) })
  } catch (error) {
    send({ id, ok: false, error: messageOf(error) || String(error) })
  }
}

function send(message: InvoiceWorkerReply | InvoiceWorkerEvent) {
  // JSON escapes line breaks inside strings, so one message stays one line.
  process.stdout.write(`${JSON.stringify(message)}\n`)
}

function report(text: string) {
  process.stderr.write(`[InvoiceProcessorWorker] ${text}\n`)
}
