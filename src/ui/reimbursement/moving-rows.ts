import { type Ref, ref, watch } from 'vue'

/** Longer than a double click takes, and an impatient hand. */
const SECOND_CLICK_MS = 500

/**
 * True while a deed runs that leaves another row under the pointer, and until no second click can
 * follow, which would be meant for the first row. The buttons of the rows are `inert` as long.
 */
export function untilSecondClick(isRunning: () => boolean): Ref<boolean> {
  const isExpected = ref(false)
  let timer: ReturnType<typeof setTimeout> | undefined
  watch(isRunning, (runs) => {
    clearTimeout(timer)
    if (runs) isExpected.value = true
    else
      timer = setTimeout(() => {
        isExpected.value = false
      }, SECOND_CLICK_MS)
  })
  return isExpected
}
