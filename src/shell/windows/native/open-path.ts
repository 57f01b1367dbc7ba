/*
 * Asks the Windows shell to open a path and turns a failure into the text Windows keeps for its
 * error. The owner window has to exist before the shell is called, as its handle goes into the
 * record. The error code is read straight after the failing call, because a later system call
 * could replace it.
 */
import koffi from 'koffi'
import './com.ts'
import { showOwnerWindow } from './owner-window.ts'

koffi.struct('Opening', {
  size: 'uint32',
  flags: 'uint32',
  owner: 'void *',
  verb: 'str16',
  path: 'str16',
  parameters: 'str16',
  folder: 'str16',
  showing: 'int',
  instance: 'void *',
  itemList: 'void *',
  class: 'str16',
  classKey: 'void *',
  hotKey: 'uint32',
  icon: 'void *',
  process: 'void *',
})
const open = koffi.load('shell32.dll').func('int ShellExecuteExW(Opening *)')
const kernel = koffi.load('kernel32.dll')
const getLastError = kernel.func('uint32 GetLastError()')
const formatMessage = kernel.func(
  'uint32 FormatMessageW(uint32, void *, uint32, uint32, void *, uint32, void *)',
)

const [WAIT_UNTIL_STARTED, WITHOUT_BOXES] = [0x100, 0x400]
const SHOW_NORMALLY = 1
/**
 * The second bit leaves placeholders such as %1 in the text, as no values are passed for them.
 */
const SYSTEM_TEXT = 0x1000 | 0x200

/** Opens a file, folder or web address with its program; answers the system's error text. */
export function openPath(path: string): string {
  // A program started from behind would open behind the browser.
  const owner = showOwnerWindow()
  const flags = WAIT_UNTIL_STARTED | WITHOUT_BOXES
  const isOpen = open({ size: koffi.sizeof('Opening'), flags, owner, path, showing: SHOW_NORMALLY })
  return isOpen ? '' : systemText(getLastError()).replace('%1', path)
}

function systemText(error: number): string {
  const text = Buffer.alloc(2048)
  // Lengths count UTF-16 units: the 2048 bytes hold 1024, and an answer of 20 units means 40
  // bytes. At 0 units there is no text, and the number is shown instead.
  const length = formatMessage(SYSTEM_TEXT, null, error, 0, text, text.length / 2, null)
  return text.toString('utf16le', 0, length * 2).trim() || `系统错误 ${error}`
}
