/** The printing calls of 64-bit Windows. Its records are read and written at their byte offsets. */

import type { PDFiumPage } from '@hyzyla/pdfium'
import koffi from 'koffi'
import type { Printer } from '../../../shared/print/printers.ts'
import { turnOntoPaper } from '../../printing/pdf.ts'
import type { PrinterJob } from '../../printing/types.ts'

const winspool = koffi.load('winspool.drv')
const gdi = koffi.load('gdi32.dll')
const getLastError = koffi.load('kernel32.dll').func('uint32 GetLastError()')
const enumPrinters = winspool.func(
  'int EnumPrintersW(uint32, void *, uint32, void *, uint32, void *, void *)',
)
const getDefaultPrinter = winspool.func('int GetDefaultPrinterW(void *, void *)')
const openPrinter = winspool.func('int OpenPrinterW(str16, void *, void *)')
const closePrinter = winspool.func('int ClosePrinter(uint64)')
const documentProperties = winspool.func(
  'int DocumentPropertiesW(void *, uint64, str16, void *, void *, uint32)',
)
const deviceCapabilities = winspool.func(
  'int DeviceCapabilitiesW(str16, str16, uint16, void *, void *)',
)
const createDc = gdi.func('void *CreateDCW(str16, str16, void *, void *)')
const deleteDc = gdi.func('int DeleteDC(void *)')
const getDeviceCaps = gdi.func('int GetDeviceCaps(void *, int)')
koffi.struct('DocumentInfo', {
  size: 'int',
  name: 'str16',
  output: 'str16',
  dataType: 'str16',
  type: 'uint32',
})
const startDoc = gdi.func('int StartDocW(void *, DocumentInfo *)')
const [startPage, endPage, endDoc, abortDoc] = ['StartPage', 'EndPage', 'EndDoc', 'AbortDoc'].map(
  (name) => gdi.func(`int ${name}(void *)`),
)
const stretchDiBits = gdi.func(
  'int StretchDIBits(void *, int, int, int, int, int, int, int, int, void *, void *, uint32, uint32)',
)

const LOCAL_AND_CONNECTED = 2 | 4
/**
 * A 64-bit record begins with 13 pointers of 8 bytes, which puts the attributes at 104. The next
 * record follows after 136 bytes.
 */
const PRINTER_INFO = { level: 2, size: 136, name: 8, attributes: 104, status: 124, jobs: 128 }
const WORKS_OFFLINE = 0x400
/** Paused, error, jam, out of paper, offline, not available, door open. */
const STOPPED = 0x1 | 0x2 | 0x8 | 0x10 | 0x80 | 0x1000 | 0x400000
const CAPS = { dpiX: 88, dpiY: 90, width: 110, height: 111, offsetX: 112, offsetY: 113 }
const CAPABILITY = { paperIds: 2, paperSizes: 3 }
/** The members of a printer's mode record: where each lies, and the flag that says it is set. */
const MODE = {
  orientation: [76, 0x1],
  paperId: [78, 0x2],
  paperLength: [80, 0x4],
  paperWidth: [82, 0x8],
  scale: [84, 0x10],
  copies: [86, 0x100],
} as const
/**
 * The flags of paper id, length, width and form name. They are cleared before a change, or the
 * paper set up in the printer would still count beside the wanted one.
 */
const MODE_FLAGS = { offset: 72, ofPaper: 0x2 | 0x4 | 0x8 | 0x10000 }
const [READ_MODE, WRITE_MODE] = [2, 8]
const OWN_PAPER = 256
const COPY_PIXELS = 0xcc0020
const PAPER_TOLERANCE_MM = 2
/** Finer pictures only fill the queue. */
const FINEST_DPI = 600

type Device = unknown
type Mode = Partial<Record<keyof typeof MODE, number>>

export function listPrinters(): Printer[] {
  const [needed, count] = [Buffer.alloc(4), Buffer.alloc(4)]
  const read = (records: Buffer | null) =>
    enumPrinters(
      LOCAL_AND_CONNECTED,
      null,
      PRINTER_INFO.level,
      records,
      records?.length ?? 0,
      needed,
      count,
    )
  // Without a buffer the call only reports how many bytes it needs. Success here means that there
  // was nothing to write, so no printers.
  if (read(null)) return []
  // The spare 4096 bytes leave room if the list grows between the two calls.
  const records = Buffer.alloc(needed.readUInt32LE() + 4096)
  if (!read(records)) throw failure('读取打印机列表失败，请检查系统的打印服务后重试')

  const defaultName = defaultPrinterName()
  return Array.from({ length: count.readUInt32LE() }, (_, index) => {
    const start = index * PRINTER_INFO.size
    const number = (offset: number) => records.readUInt32LE(start + offset)
    // The record holds a pointer to the name, not its letters.
    const name: string = koffi.decode(records, start + PRINTER_INFO.name, 'str16')
    const isStopped =
      number(PRINTER_INFO.status) & STOPPED || number(PRINTER_INFO.attributes) & WORKS_OFFLINE
    // A stopped printer counts as stopped even with jobs waiting: paused with three jobs gives
    // '5', not '4'.
    const status = isStopped ? '5' : number(PRINTER_INFO.jobs) ? '4' : '3'
    return { name, displayName: name, isDefault: name === defaultName, status }
  })
}

export async function printJob(job: PrinterJob) {
  const { PDFiumLibrary } = await import('@hyzyla/pdfium')
  const pdf = await turnOntoPaper(job.pdf, job.paper.widthMm > job.paper.heightMm)
  const document = await (await PDFiumLibrary.init()).loadDocument(pdf)
  // The PDF is turned and loaded and the paper accepted before the document starts, so a failure
  // up to here leaves no job in the queue.
  const device = openDevice(job)
  const check = (result: number) => {
    if (result <= 0) throw failure(`打印机“${job.printerName}”没有完成打印，请检查打印机后重试`)
  }
  try {
    const name = '青禾工资报账系统'
    // 40 is the record's size with padding: 4 + 4 bytes, three pointers of 8, then 4 + 4.
    check(startDoc(device, { size: 40, name, output: null, dataType: null, type: 0 }))
    // The whole document is repeated, so two copies of three pages come out as 1 2 3 1 2 3.
    // `openDevice` asks the driver for a single copy; otherwise the two numbers would multiply.
    for (let copy = 0; copy < job.copies; copy++)
      for (const page of document.pages()) {
        check(startPage(device))
        check(await drawPage(device, page))
        check(endPage(device))
        page.close()
      }
    check(endDoc(device))
  } catch (error) {
    // Drops the unfinished job. The error was made in `check` before this call, so its system code
    // is still the one of the step that failed.
    abortDoc(device)
    throw error
  } finally {
    deleteDc(device)
  }
}

function defaultPrinterName(): string {
  const name = Buffer.alloc(2048)
  if (!getDefaultPrinter(name, Uint32Array.of(name.length / 2))) return ''
  // The text ends at the first zero; the rest of the buffer is filler.
  return name.toString('utf16le').split('\0')[0]
}

/** A driver that dislikes a paper takes A4 without a word, so each way of asking is measured. */
function openDevice({ printerName, paper }: PrinterJob): Device {
  // The mode record counts in tenths of a millimetre: 230 mm becomes 2300.
  const measures = {
    paperWidth: Math.round(paper.widthMm * 10),
    paperLength: Math.round(paper.heightMm * 10),
  }
  const isPaper = (widthMm: number, heightMm: number) =>
    Math.abs(widthMm - paper.widthMm) <= PAPER_TOLERANCE_MM &&
    Math.abs(heightMm - paper.heightMm) <= PAPER_TOLERANCE_MM
  const known = knownPapers(printerName).find((one) => isPaper(one.widthMm, one.heightMm))
  const ways: Mode[] = [measures, { ...measures, paperId: OWN_PAPER }]
  // A paper that the driver lists itself is tried first, by its id. Bare measures follow, and then
  // the same measures under the id for custom sizes.
  if (known) ways.unshift({ paperId: known.id })

  for (const way of ways) {
    // Orientation 1 is portrait, so width and length are taken as given even for a paper wider
    // than it is high.
    const mode = printerMode(printerName, { ...way, orientation: 1, scale: 100, copies: 1 })
    const device = createDc('WINSPOOL', printerName, null, mode)
    if (!device) continue
    // Measures the full sheet, not the printable part: 1811 pixels at 200 dpi are 230 mm.
    const lengthMm = (pixels: number, dpi: number) =>
      (getDeviceCaps(device, pixels) / getDeviceCaps(device, dpi)) * 25.4
    // The caller now owns this device and has to delete it; a device with the wrong paper is
    // deleted before the next way is tried.
    if (isPaper(lengthMm(CAPS.width, CAPS.dpiX), lengthMm(CAPS.height, CAPS.dpiY))) return device
    deleteDc(device)
  }
  throw new Error(
    `打印机“${printerName}”不接受 ${paper.widthMm} × ${paper.heightMm} 毫米的纸张，没有打印。请在系统的打印机设置中添加这种纸张，或换一台打印机`,
  )
}

function knownPapers(printerName: string) {
  // Without a buffer the call answers the number of papers, which sizes both arrays below. A
  // driver that cannot tell answers 0 or less, and `openDevice` then goes by measures alone.
  const count = deviceCapabilities(printerName, null, CAPABILITY.paperIds, null, null)
  if (count <= 0) return []
  const [ids, sizes] = [new Uint16Array(count), new Int32Array(count * 2)]
  deviceCapabilities(printerName, null, CAPABILITY.paperIds, ids, null)
  deviceCapabilities(printerName, null, CAPABILITY.paperSizes, sizes, null)
  // Sizes come as pairs of width and length in the order of the ids: 2100 and 2970 are 210 × 297
  // mm.
  return [...ids].map((id, i) => ({
    id,
    widthMm: sizes[2 * i] / 10,
    heightMm: sizes[2 * i + 1] / 10,
  }))
}

/** The printer's own settings with these changed, as its driver accepts them. */
function printerMode(printerName: string, changes: Mode): Buffer {
  // A function, so that the system's error code is read at the moment of the failure.
  const unreachable = () => failure(`无法连接打印机“${printerName}”，请检查打印机后重试`)
  const opened = Buffer.alloc(8)
  if (!openPrinter(printerName, opened, null)) throw unreachable()
  const printer = opened.readBigUInt64LE()
  const exchange = (output: Buffer | null, input: Buffer | null, how: number) => {
    const result = documentProperties(null, printer, printerName, output, input, how)
    if (result < 0) throw unreachable()
    return result
  }
  try {
    // With 0 as the last value the call answers the record's size. It differs between drivers,
    // which keep data of their own behind the common members.
    const mode = Buffer.alloc(exchange(null, null, 0))
    exchange(mode, null, READ_MODE)
    let flags = mode.readInt32LE(MODE_FLAGS.offset) & ~MODE_FLAGS.ofPaper
    for (const [member, value] of Object.entries(changes)) {
      const [offset, flag] = MODE[member as keyof Mode]
      mode.writeUInt16LE(value, offset)
      // A value without its flag would be ignored by the driver.
      flags |= flag
    }
    mode.writeInt32LE(flags, MODE_FLAGS.offset)
    // The driver checks the changes and writes the merged result over `mode`, so it reads them
    // from a copy. It may alter values without failing, which is why `openDevice` measures
    // afterwards.
    exchange(mode, Buffer.from(mode), READ_MODE | WRITE_MODE)
    return mode
  } finally {
    closePrinter(printer)
  }
}

/** Puts the page's corner on the paper's, which lies outside of what the printer can reach. */
async function drawPage(device: Device, page: PDFiumPage): Promise<number> {
  const caps = (index: number): number => getDeviceCaps(device, index)
  const { originalWidth, originalHeight } = page.getOriginalSize()
  const pixels = (finestDpi: number) => ({
    width: Math.round((originalWidth / 72) * Math.min(caps(CAPS.dpiX), finestDpi)),
    height: Math.round((originalHeight / 72) * Math.min(caps(CAPS.dpiY), finestDpi)),
  })
  // The size on paper uses the printer's full resolution, the picture at most 600 dpi. A page 720
  // points wide on a 1200 dpi printer covers 12000 pixels but is rendered with 6000 and stretched.
  const onPaper = pixels(Infinity)
  const { width, height, data } = await page.render({ ...pixels(FINEST_DPI), colorSpace: 'Gray' })
  const { header, rows } = greyBitmap(width, height, data)
  // Coordinates start at the printable area. If that begins 100 pixels inside the sheet, the page
  // has to start at -100.
  const target = [-caps(CAPS.offsetX), -caps(CAPS.offsetY), onPaper.width, onPaper.height]
  return stretchDiBits(device, ...target, 0, 0, width, height, rows, header, 0, COPY_PIXELS)
}

/** As every driver takes it: one byte a pixel, the last row first, rows filled up to four bytes. */
function greyBitmap(width: number, height: number, pixels: Uint8Array) {
  // A header of 40 bytes, then a table of 256 colours with four bytes each.
  const header = Buffer.alloc(40 + 256 * 4)
  header.writeUInt32LE(40, 0)
  header.writeInt32LE(width, 4)
  // A positive height tells Windows that the last row comes first, which the copying below has to
  // match.
  header.writeInt32LE(height, 8)
  header.writeUInt16LE(1, 12)
  header.writeUInt16LE(8, 14)
  for (let grey = 0; grey < 256; grey++) header.writeUInt32LE(grey * 0x010101, 40 + grey * 4)

  // A width of 5 gives rows of 8 bytes, the last three zero. With three rows, the top one is
  // copied to byte 16.
  const rowLength = Math.ceil(width / 4) * 4
  const rows = Buffer.alloc(rowLength * height)
  for (let row = 0; row < height; row++)
    rows.set(pixels.subarray(row * width, (row + 1) * width), (height - 1 - row) * rowLength)
  return { header, rows }
}

/**
 * Has to be called right after the failing system call, before another one changes the error code.
 */
function failure(sentence: string) {
  return new Error(`${sentence}（系统错误 ${getLastError()}）`)
}
