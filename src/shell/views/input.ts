import type { CDPSession } from 'playwright-core'
import type { ViewInput } from '../../shared/portal/views.ts'

/** Ends when the page has dealt with the input, which an alert puts off until it is answered. */
export function dispatchInput(session: CDPSession, input: Exclude<ViewInput, { kind: 'choice' }>) {
  switch (input.kind) {
    case 'mouse': {
      const { kind, ...event } = input
      return session.send('Input.dispatchMouseEvent', event)
    }
    case 'key': {
      const { type, key, code, keyCode, text, modifiers } = input
      return session.send('Input.dispatchKeyEvent', {
        type: type === 'keyDown' && !text ? 'rawKeyDown' : type,
        key,
        code,
        text,
        modifiers,
        windowsVirtualKeyCode: keyCode,
      })
    }
    case 'composition': {
      const { text } = input
      const caret = { selectionStart: text.length, selectionEnd: text.length }
      return session.send('Input.imeSetComposition', { text, ...caret })
    }
    case 'text':
      return session.send('Input.insertText', { text: input.text })
  }
}
