/*
 * Passes listing, choosing and sending on to `callWindows`, with the arguments as an array.
 */
import type { Printers } from '../printing/types.ts'
import { callWindows } from './calls.ts'

export const windowsPrinters: Printers = {
  list: () => callWindows('listPrinters', []),
  choose: () => callWindows('choosePrinter', []),
  send: (job) => callWindows('printJob', [job]),
}
