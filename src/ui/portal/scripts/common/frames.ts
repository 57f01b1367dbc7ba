import { distinct } from '../../../../shared/lists.ts'
import { attempt } from './attempts.ts'

/** The top window, or this one when the top belongs to another site. */
export function topWindow(): Window {
  return window.top && documentOf(window.top) ? window.top : window
}

export function isTopFrame(): boolean {
  return topWindow() === window
}

/** Every window that this script can look into, from the top down. */
export function reachableWindows(): Window[] {
  function walk(view: Window): Window[] {
    if (!documentOf(view)) return []
    const frames = Array.from({ length: view.length }, (_, index) => view[index])
    return [view, ...frames.flatMap(walk)]
  }
  // Below a frame of another site, this window is not found from the top.
  return distinct([...walk(topWindow()), ...walk(window)])
}

export function reachableDocuments(): Document[] {
  return reachableWindows().map((view) => view.document)
}

/** Nothing for a frame of another site. */
function documentOf(view: Window): Document | undefined {
  return attempt(() => view.document)
}
