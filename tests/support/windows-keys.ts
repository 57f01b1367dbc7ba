import koffi from 'koffi'
import { eventually } from './waiting.ts'

const user = koffi.load('user32.dll')
const openDesktop = user.func('void *GetDesktopWindow()')
const frontWindow = user.func('void *GetForegroundWindow()')
const findWindow = user.func('void *FindWindowW(str16, str16)')
const readTitle = user.func('int GetWindowTextW(void *, void *, int)')
const sendKey = user.func('void keybd_event(uint8, uint8, uint32, uint64)')

const KEYS: Record<string, number> = { Enter: 0x0d, Esc: 0x1b, Tab: 0x09 }
const RELEASED = 2

// Whoever first needs Wine's desktop starts it, and its process then holds on to that one's output.
openDesktop()

/** Presses keys, or types capital letters, once the window with this title has come to the front. */
export async function pressIn(title: string, ...keys: string[]) {
  await eventually(() => titleInFront() === title)
  for (const key of keys)
    for (const change of [0, RELEASED]) sendKey(KEYS[key] ?? key.charCodeAt(0), 0, change, 0)
}

export function isOpen(title: string): boolean {
  return Boolean(findWindow(null, title))
}

function titleInFront() {
  const title = Buffer.alloc(512)
  return title.toString('utf16le', 0, 2 * readTitle(frontWindow(), title, title.length / 2))
}
