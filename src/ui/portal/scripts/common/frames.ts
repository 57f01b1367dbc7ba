import { distinct } from '../../../../shared/lists.ts'

/** The top window, or this one when the top belongs to another site. */
export function topWindow(): Window {
  return window.top && documentOf(window.top) ? window.top : window
}

export function isTopFrame(): boolean {
  return topWindow() === window
}

/** Every window that this script can look into, from the top down. */
export function reachableWindows({ maxDepth = Infinity, maxFrames = Infinity } = {}): Window[] {
  function walk(view: Window, depth: number): Window[] {
    if (!documentOf(view)) return []
    const count = depth < maxDepth ? Math.min(view.length, maxFrames) : 0
    const frames = Array.from({ length: count }, (_, index) => view[index])
    return [view, ...frames.flatMap((frame) => walk(frame, depth + 1))]
  }
  // Below a frame of another site, this window is not found from the top.
  return distinct([...walk(topWindow(), 0), ...walk(window, 0)])
}

export function reachableDocuments(): Document[] {
  return reachableWindows().map((view) => view.document)
}

/** Nothing for a frame of another site. */
function documentOf(view: Window): Document | undefined {
  try {
    return view.document
  } catch {
    return undefined
  }
}
