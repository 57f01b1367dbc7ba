/** What the test portal's working pages share. Like their scripts, it travels as its own text. */

export interface PageHelpers {
  /**
   * Calls an interface and holds the page meanwhile, so that a test may hurry a tool's waits. When
   * the login has ended, the page becomes the login page.
   */
  // biome-ignore lint/suspicious/noExplicitAny: each page knows its own interfaces
  ask(path: string, body?: object): any
  /** A box with the button 确定. */
  say(text: string, onConfirmed?: () => void): void
  element(id: string): HTMLElement
}

/** Put into a page's body, it gives the page's script the global `helpers`. */
export const PAGE_HELPERS = `<script>helpers = (${createHelpers})()</script>`

function createHelpers(): PageHelpers {
  return {
    element: (id) => document.getElementById(id) as HTMLElement,
    ask(path, body = {}) {
      const request = new XMLHttpRequest()
      request.open('POST', path, false)
      request.setRequestHeader('content-type', 'application/json')
      request.send(JSON.stringify(body))
      if (!request.responseText.startsWith('<')) return JSON.parse(request.responseText)
      document.documentElement.innerHTML = request.responseText
      history.replaceState(null, '', '/portal/login')
      throw new Error('登录已失效')
    },
    say(text, onConfirmed) {
      const box = Object.assign(document.createElement('div'), {
        className: 'window',
        textContent: text,
      })
      box.style.cssText =
        'position: fixed; top: 35%; left: 35%; padding: 20px; border: 1px solid; background: #fff'
      const button = Object.assign(document.createElement('a'), {
        className: 'l-btn',
        textContent: '确定',
      })
      button.onclick = () => {
        box.remove()
        onConfirmed?.()
      }
      document.body.appendChild(box).append(' ', button)
    },
  }
}
