/*
 * Shows the Windows print dialog and turns the record it fills in into a printer name, a number of
 * copies and perhaps a page range. The name and the driver's copies are not in the record itself
 * but behind two memory handles, which are locked to get an address.
 */
import koffi from 'koffi'
import type { PrinterChoice } from '../../printing/types.ts'
import { showOwnerWindow } from './owner-window.ts'

koffi.struct('PrintDialog', {
  size: 'uint32',
  owner: 'void *',
  mode: 'void *',
  names: 'void *',
  device: 'void *',
  flags: 'uint32',
  firstPage: 'uint16',
  lastPage: 'uint16',
  lowestPage: 'uint16',
  highestPage: 'uint16',
  copies: 'uint16',
  module: 'void *',
  hookData: 'int64',
  hooks: koffi.array('void *', 2),
  templateNames: koffi.array('void *', 2),
  templates: koffi.array('void *', 2),
})
const dialogs = koffi.load('comdlg32.dll')
const showPrintDialog = dialogs.func('int PrintDlgW(_Inout_ PrintDialog *)')
const dialogError = dialogs.func('uint32 CommDlgExtendedError()')
const lockMemory = koffi.load('kernel32.dll').func('void *GlobalLock(void *)')

const [SOME_PAGES, NO_SELECTION, NO_FILE] = [0x2, 0x4, 0x100000]
const HIGHEST_PAGE = 9999
const COPIES_IN_MODE = 86

/** Nothing when the user cancels. */
export function choosePrinter(): PrinterChoice | undefined {
  const dialog = {
    size: koffi.sizeof('PrintDialog'),
    owner: showOwnerWindow(),
    flags: NO_SELECTION | NO_FILE,
    firstPage: 1,
    lastPage: 1,
    lowestPage: 1,
    highestPage: HIGHEST_PAGE,
    copies: 1,
    names: 0n,
    mode: 0n,
  }
  if (!showPrintDialog(dialog)) {
    // Cancelling and failing both answer 0; only this second call tells them apart, with 0 for a
    // cancel.
    const error = dialogError()
    if (error) throw new Error(`打印窗口没有打开，请检查系统的打印机（系统错误 ${error}）`)
    return undefined
  }
  // The dialog counts pages from 1, the answer from 0: pages 2 to 5 become from 1, to 4.
  const { flags, firstPage, lastPage } = dialog
  return {
    printerName: printerName(dialog.names),
    copies: Math.max(dialog.copies, copiesInMode(dialog.mode)),
    pageRanges: flags & SOME_PAGES ? [{ from: firstPage - 1, to: lastPage - 1 }] : undefined,
  }
}

/** From the names of the chosen device: the mode's own name ends after 31 letters. */
function printerName(names: bigint): string {
  // The block begins with 16-bit offsets counted in characters, and the one at byte 2 is the
  // device's. An offset of 12 therefore means byte 24.
  const start = lockMemory(names)
  return koffi.decode.string16(start + BigInt(2 * koffi.decode.uint16(start + 2n)))
}

/** Drivers that make copies by themselves keep their number here, and the dialog's own stays at 1. */
function copiesInMode(mode: bigint): number {
  return mode ? koffi.decode.uint16(lockMemory(mode) + BigInt(COPIES_IN_MODE)) : 1
}
