import { reactive } from 'vue'
import { showError } from './messages.ts'

/**
 * What a button does: `isRunning` while it works, a second click does nothing meanwhile, and a
 * failure is shown, with `fallback` when it has no sentence of its own.
 */
export function useDeed<Values extends unknown[]>(
  fallback: string,
  work: (...values: Values) => Promise<unknown>,
) {
  const deed = reactive({
    isRunning: false,
    async run(...values: Values): Promise<void> {
      if (deed.isRunning) return
      deed.isRunning = true
      try {
        await work(...values)
      } catch (error) {
        showError(error, fallback)
      } finally {
        deed.isRunning = false
      }
    },
  })
  return deed
}
