import koffi from 'koffi'

const user = koffi.load('user32.dll')
const kernel = koffi.load('kernel32.dll')
koffi.struct('Rectangle', { left: 'int', top: 'int', right: 'int', bottom: 'int' })
koffi.struct('Monitor', {
  size: 'uint32',
  whole: 'Rectangle',
  workArea: 'Rectangle',
  flags: 'uint32',
})
const frontWindow = user.func('void *GetForegroundWindow()')
const threadOf = user.func('uint32 GetWindowThreadProcessId(void *, void *)')
const ownThread = kernel.func('uint32 GetCurrentThreadId()')
const shareInput = user.func('int AttachThreadInput(uint32, uint32, int)')
const bringToFront = user.func('int SetForegroundWindow(void *)')
const monitorOf = user.func('void *MonitorFromWindow(void *, uint32)')
const readMonitor = user.func('int GetMonitorInfoW(void *, _Inout_ Monitor *)')
const createWindow = user.func(
  'void *CreateWindowExW(uint32, str16, str16, uint32, int, int, int, int, void *, void *, void *, void *)',
)
const showWindow = user.func('int ShowWindow(void *, int)')

const MAIN_MONITOR = 1
/** Layered, but never given a layer: Windows shows nothing of it. */
const [TOPMOST, NOT_IN_TASKBAR, UNSEEN] = [0x8, 0x80, 0x80000]
const WITHOUT_FRAME = 0x80000000
const SHOW = 5
/** A dialog begins at its corner, or in its middle. */
const [WIDTH, HEIGHT] = [600, 400]

/**
 * An unseen window on top of all others, in the middle of the program's screen, which owns a dialog:
 * that would otherwise open behind the program's window. The browser's own window would stay
 * disabled if this process were ended.
 */
export function showOwnerWindow(): bigint {
  const front = frontWindow()
  const monitor = { size: 40 } as { size: number; workArea: Record<string, number> }
  readMonitor(monitorOf(front, MAIN_MONITOR), monitor)
  const { left, top, right, bottom } = monitor.workArea
  const owner = createWindow(
    TOPMOST | NOT_IN_TASKBAR | UNSEEN,
    'Static',
    '',
    WITHOUT_FRAME,
    (left + right - WIDTH) >> 1,
    (top + bottom - HEIGHT) >> 1,
    WIDTH,
    HEIGHT,
    null,
    null,
    null,
    null,
  )
  // The first showing in a process that was started hidden may be swallowed.
  showWindow(owner, SHOW)
  showWindow(owner, SHOW)
  // Windows lets only the thread that the user works with put a window in front.
  const [usersThread, thread] = [threadOf(front, null), ownThread()]
  shareInput(thread, usersThread, 1)
  bringToFront(owner)
  shareInput(thread, usersThread, 0)
  return owner
}
