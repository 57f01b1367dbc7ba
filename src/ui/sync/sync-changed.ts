import { ref, watch } from 'vue'

const signals = ref(0)

/** Tells every page that a sync may have changed the local data. */
export function notifySyncChanged(): void {
  signals.value += 1
}

/**
 * Reloads after such a signal, for as long as the calling component lives. A page that is not shown
 * (`isShown` false) catches up when it is shown again.
 */
export function watchSyncChanges(
  isShown: () => boolean,
  reload: () => unknown,
  onFailure: (error: unknown) => void,
): void {
  let seen = signals.value
  watch([signals, isShown], async () => {
    if (signals.value === seen || !isShown()) return
    seen = signals.value
    try {
      await reload()
    } catch (error) {
      onFailure(error)
    }
  })
}
