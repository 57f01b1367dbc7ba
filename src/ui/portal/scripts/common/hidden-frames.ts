/** Some interfaces want their request to come from their own page, which a script opens unseen. */

import { withoutBlanks } from '../../../../shared/text.ts'
import { shownTextOf } from './elements.ts'
import { reachableWindows, topWindow } from './frames.ts'
import { sleep } from './waiting.ts'

const LONGEST_LOAD_MS = 30_000
const OFF_SCREEN = 'left: -99999px; width: 1200px; height: 800px; z-index: -1'
const COVERING = 'left: 0; width: 100%; height: 100%; background: #fff; z-index: 2147483000'

interface FrameOpening {
  id: string
  address: string
  /** Otherwise a frame of this id is used as it is. */
  replaces?: boolean
  isVisible?: boolean
}

/** Ends when the frame has loaded, or has had its time to. */
export async function openFrame({ id, address, replaces, isVisible }: FrameOpening) {
  const page = topWindow().document
  if (replaces) page.getElementById(id)?.remove()
  const present = page.getElementById(id) as HTMLIFrameElement | null
  const frame = present ?? Object.assign(page.createElement('iframe'), { id, src: address })
  if (!present || isVisible)
    frame.style.cssText = `position: fixed; top: 0; border: 0; ${isVisible ? COVERING : OFF_SCREEN}`
  if (present) return frame

  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve))
  page.documentElement.append(frame)
  await Promise.race([loaded, sleep(LONGEST_LOAD_MS)])
  return frame
}

/** The window that shows a page; of a frame that can't be looked into, the window around it. */
export function findPageWindow(
  isAddress: (address: string) => boolean,
  leftOutFrameId?: string,
): Window | undefined {
  const isLeftOut = (frame: Element | null | undefined): boolean =>
    !!frame &&
    (frame.id === leftOutFrameId || isLeftOut(frame.ownerDocument.defaultView?.frameElement))
  const windows = reachableWindows()
  for (const view of windows.filter(({ frameElement }) => !isLeftOut(frameElement))) {
    if (isAddress(view.location.href)) return view
    const frame = [...view.document.querySelectorAll<HTMLIFrameElement>('iframe, frame')].find(
      (frame) => isAddress(frame.src) && !isLeftOut(frame),
    )
    if (frame) return windows.find((inner) => inner === frame.contentWindow) ?? view
  }
}

export function showsTexts(view: Window, ...texts: string[]): boolean {
  const shown = withoutBlanks(shownTextOf(view.document.body))
  return texts.every((text) => shown.includes(text))
}

/** In any frame that can be looked into. */
export function isTextPresent(text: string): boolean {
  return reachableWindows().some((view) => showsTexts(view, text))
}
