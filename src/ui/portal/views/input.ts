/** Turns what the user does on a view's picture into input for the view. */

import type { ViewInput } from '../../../shared/portal/views.ts'

type MouseInput = Extract<ViewInput, { kind: 'mouse' }>

const BUTTONS = ['left', 'middle', 'right'] as const

export function mouseInput(type: MouseInput['type'], event: MouseEvent): MouseInput {
  const { left, top } = (event.currentTarget as Element).getBoundingClientRect()
  const isClick = type === 'mousePressed' || type === 'mouseReleased'
  const heldButton = event.buttons & 1 ? 'left' : 'none'
  return {
    kind: 'mouse',
    type,
    x: event.clientX - left,
    y: event.clientY - top,
    button: isClick ? (BUTTONS[event.button] ?? 'none') : heldButton,
    buttons: event.buttons,
    clickCount: isClick ? event.detail : 0,
    modifiers: modifiersOf(event),
    ...(event instanceof WheelEvent && { deltaX: event.deltaX, deltaY: event.deltaY }),
  }
}

/** Nothing for keys whose effect arrives as text: those of an input method, and pasting. */
export function keyInput(type: 'keyDown' | 'keyUp', event: KeyboardEvent): ViewInput | undefined {
  const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey } = event
  const isCommand = ctrlKey || metaKey
  const isPaste = (isCommand && code === 'KeyV') || (shiftKey && key === 'Insert')
  if (event.isComposing || keyCode === 229 || isPaste) return undefined
  const written = key === 'Enter' ? '\r' : key
  const writes = type === 'keyDown' && written.length === 1 && !isCommand && !altKey
  const text = writes ? written : undefined
  return { kind: 'key', type, key, code, keyCode, text, modifiers: modifiersOf(event) }
}

/** Sends input in its order, one request at a time. Of waiting pointer moves only the last counts. */
export function createInputQueue(send: (inputs: ViewInput[]) => Promise<void>) {
  const waiting: ViewInput[] = []
  let isSending = false
  const isMove = (input?: ViewInput) => input?.kind === 'mouse' && input.type === 'mouseMoved'

  async function sendWaiting() {
    isSending = true
    // A view that has gone says so itself.
    while (waiting.length) await send(waiting.splice(0)).catch(() => {})
    isSending = false
  }

  return (input: ViewInput) => {
    if (isMove(input) && isMove(waiting.at(-1))) waiting.pop()
    waiting.push(input)
    if (!isSending) void sendWaiting()
  }
}

function modifiersOf({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent | KeyboardEvent): number {
  return (altKey ? 1 : 0) + (ctrlKey ? 2 : 0) + (metaKey ? 4 : 0) + (shiftKey ? 8 : 0)
}
