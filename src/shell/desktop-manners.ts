/**
 * Runs in every frame of the window, before its own scripts, and takes away what only a browser
 * does. The pages still hear of these keys and clicks and may give them a meaning of their own.
 */
export function behaveLikeDesktopProgram() {
  // A reload would drop a form that is half filled in, or a push that is running.
  const browserKeys = /^(F5|Browser\w+)$|^Ctrl\+(F5|Key[RSUP])$|^Alt\+(ArrowLeft|ArrowRight|Home)$/
  addEventListener(
    'keydown',
    (key) => {
      const modifier = key.ctrlKey ? 'Ctrl+' : key.altKey ? 'Alt+' : ''
      // By its place: while Chinese is typed, the key has no name.
      if (browserKeys.test(modifier + key.code)) key.preventDefault()
    },
    true,
  )

  addEventListener(
    'contextmenu',
    (click) => {
      const isInTextBox = click.target instanceof Element && click.target.matches(':read-write')
      if (!isInTextBox && !isOnSelectedText(click)) click.preventDefault()
    },
    true,
  )

  addEventListener('focusin', ({ target }) => {
    if (target instanceof HTMLInputElement) target.autocomplete = 'off'
  })

  function isOnSelectedText({ clientX: x, clientY: y }: MouseEvent) {
    const selection = getSelection()
    if (!selection?.toString()) return false
    return [...selection.getRangeAt(0).getClientRects()].some(
      ({ left, right, top, bottom }) => x >= left && x <= right && y >= top && y <= bottom,
    )
  }
}
