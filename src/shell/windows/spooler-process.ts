/** The process behind `windowsPrinters`: answers one request, and is then ended. */

import { messageOf } from '../../shared/text.ts'
import type { SpoolerAnswer, SpoolerRequest } from './printers.ts'
import { listPrinters, printJob } from './spooler.ts'

// Once the channel to the parent is gone, no answer could be delivered.
process.on('disconnect', () => process.exit())
process.on('message', async (request: SpoolerRequest) => process.send?.(await answer(request)))

async function answer(request: SpoolerRequest): Promise<SpoolerAnswer> {
  try {
    return { value: request.kind === 'list' ? listPrinters() : await printJob(request.job) }
  } catch (error) {
    // The error travels as text in the answer; thrown further, it would leave the request without
    // one.
    return { error: messageOf(error) }
  }
}
