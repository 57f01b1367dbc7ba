/**
 * The library of controls is most of the pages' code. The login page imports the few that it needs;
 * the others are read while the user types.
 */

import type { App } from 'vue'

let pages: App
let loading: Promise<unknown> | undefined

export function controlsOnDemand(app: App) {
  pages = app
}

/** From then on every template knows every control. */
export async function loadControls(): Promise<void> {
  loading ??= import('./control-library.ts').then((library) => pages.use(library.default))
  await loading
}
