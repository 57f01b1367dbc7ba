/** One run of a tool at a time in a tab, whichever frame it is started from. */

import { isTopFrame, topWindow } from './frames.ts'
import { globalsOf, type Tool } from './tool.ts'

/** The mark is the page of the run: when that is left, its run is over without having said so. */
export function isRunning(mark: string): boolean {
  return Boolean((globalsOf(topWindow())[mark] as Document | undefined)?.defaultView)
}

export async function whileRunning<Result>(mark: string, run: () => Promise<Result>) {
  const globals = globalsOf(topWindow())
  globals[mark] = document
  try {
    return await run()
  } finally {
    globals[mark] = false
  }
}

/**
 * Leaves the buttons to the top frame's copy of the tool, where there is one: a frame that is
 * reloaded takes its click handlers and its run along.
 */
export function injectedFromTop(recordGlobal: string, version: string, inject: () => void) {
  return () => {
    const copy = globalsOf(topWindow())[recordGlobal] as (Tool & { version: string }) | undefined
    if (!isTopFrame() && copy?.version === version) copy.injectButtons()
    else inject()
  }
}
