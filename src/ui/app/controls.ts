/**
 * The login page imports the few controls that it needs. The others come after it, in one file with
 * all the pages.
 */

import type { App } from 'vue'

let pages: App
let loading: Promise<void> | undefined

export function controlsOnDemand(app: App) {
  pages = app
}

/** From then on every template knows the controls of `control-library.ts`. */
export function loadControls(): Promise<void> {
  loading ??= registerControls()
  return loading
}

async function registerControls() {
  const { ElLoadingDirective, ...controls } = await import('./control-library.ts').catch(
    (cause) => {
      // The browser does not ask again for a script that it once failed to read.
      throw new Error('程序的页面文件无法读取，请关闭程序后重新打开', { cause })
    },
  )
  for (const [name, control] of Object.entries(controls)) pages.component(name, control)
  pages.directive('loading', ElLoadingDirective)
}
