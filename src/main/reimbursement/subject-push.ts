import { isDevIsolationMode } from '../app/development/index.ts'

let pushAccountSubjects: (() => Promise<unknown>) | undefined
let pending: NodeJS.Timeout | undefined

/** The phones offer the same subjects. The room that reaches them lies above and is handed in. */
export function useAccountSubjectCloudPush(push: () => Promise<unknown>) {
  pushAccountSubjects = push
}

/** Changes that follow each other closely go out in one push. */
export function scheduleAccountSubjectCloudPush(delayMs = 1500) {
  if (isDevIsolationMode()) return
  clearTimeout(pending)
  // Many PCs have no way to the cloud, and the next change sends all subjects again.
  pending = setTimeout(() => pushAccountSubjects?.().catch(() => {}), delayMs).unref()
}
