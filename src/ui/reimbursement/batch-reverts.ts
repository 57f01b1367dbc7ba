/** A reverted batch frees its lines, which other panels show. */

import { ref, watch } from 'vue'

const reverts = ref(0)

export function notifyBatchReverted(): void {
  reverts.value += 1
}

/** Reloads a kept panel when it is next shown after a revert. */
export function watchBatchReverts(isShown: () => boolean, reload: () => unknown): void {
  let seen = reverts.value
  watch([reverts, isShown], () => {
    if (reverts.value === seen || !isShown()) return
    seen = reverts.value
    reload()
  })
}
