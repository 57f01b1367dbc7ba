import type { DataEnvelope, Envelope } from '../../shared/reimbursement/envelope.ts'
import { messageOf } from '../../shared/text.ts'
import { writeLog } from '../app/log/index.ts'
import { OperationBusyError } from '../app/requests/index.ts'

/** Makes a handler whose answer is the fields that `work` gives, if any, or else its failure. */
export function inEnvelope<Values extends unknown[], Fields>(
  work: (...values: Values) => Fields | Promise<Fields>,
): (...values: Values) => Promise<Envelope<Fields>> {
  return async (...values) => {
    try {
      return { success: true, ...(await work(...values)) }
    } catch (error) {
      if (error instanceof OperationBusyError) throw error
      // The frame sees an answer, so only here can the log learn of the failure.
      writeLog('warn', 'reimbursement', error)
      return { success: false, error: messageOf(error) }
    }
  }
}

/** The same for the usual answer, whose one field is `data`. */
export function withData<Values extends unknown[], Data>(
  work: (...values: Values) => Data | Promise<Data>,
): (...values: Values) => Promise<DataEnvelope<Data>> {
  return inEnvelope(async (...values: Values) => ({ data: await work(...values) }))
}
