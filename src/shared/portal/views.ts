/** What an embedded view and the page that shows it tell each other. Lengths are CSS pixels. */

export interface ViewSize {
  width: number
  height: number
}

export interface ViewOpening extends ViewSize {
  partition: string
  address: string
  /** Device pixels for one CSS pixel on the user's screen. */
  scale: number
}

export interface ViewBox extends ViewSize {
  x: number
  y: number
}

export interface ViewListOption {
  label: string
  isDisabled: boolean
}

/** A list or picker that the view's browser would draw outside its picture. */
export type ViewChooser =
  | { kind: 'list'; options: ViewListOption[]; selectedIndex: number; box?: ViewBox }
  | { kind: 'picker'; type: string; value: string; min: string; max: string; box?: ViewBox }

export interface ViewDialog {
  kind: 'dialog'
  type: 'alert' | 'confirm' | 'prompt'
  message: string
  defaultText: string
}

/** A box is absent where a frame of another site hides its own place. */
export type ViewHint =
  | ViewChooser
  | { kind: 'title'; title: string }
  | { kind: 'pointer'; cursor: string; tooltip: string }
  | { kind: 'caret'; box?: ViewBox }
  | { kind: 'copied'; text: string }

export type ViewEvent =
  | ViewHint
  | ViewDialog
  | { kind: 'load-started' | 'ready' | 'load-finished' | 'crashed' }
  | { kind: 'load-failed' | 'navigated' | 'frame-loaded'; address: string }
  /** 0 verbose, 1 info, 2 warning, 3 error. */
  | { kind: 'console'; level: number; text: string }

/** `modifiers` adds up Alt 1, Ctrl 2, Meta 4 and Shift 8. */
export type ViewInput =
  | {
      kind: 'mouse'
      type: 'mousePressed' | 'mouseReleased' | 'mouseMoved' | 'mouseWheel'
      x: number
      y: number
      button: 'none' | 'left' | 'middle' | 'right'
      buttons: number
      clickCount: number
      deltaX?: number
      deltaY?: number
      modifiers: number
    }
  | {
      kind: 'key'
      type: 'keyDown' | 'keyUp'
      key: string
      code: string
      keyCode: number
      /** What the key writes. */
      text?: string
      modifiers: number
    }
  | { kind: 'composition' | 'text'; text: string }
  /** Answers the open chooser: an option's index, or a picker's value. */
  | { kind: 'choice'; value: string }

export interface WebviewOpenTabEvent {
  sourceWebContentsId: number
  url: string
  disposition: string
}
