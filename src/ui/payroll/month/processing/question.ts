import { onUnmounted, reactive, shallowRef } from 'vue'

/** A yes-or-no question that a component of the page shows while `subject` is set. */
export function useQuestion<Subject>() {
  const subject = shallowRef<Subject>()
  let settle: ((isConfirmed: boolean) => void) | undefined

  function ask(asked: Subject): Promise<boolean> {
    subject.value = asked
    return new Promise((resolve) => {
      settle = resolve
    })
  }

  function answer(isConfirmed: boolean): void {
    subject.value = undefined
    settle?.(isConfirmed)
  }

  onUnmounted(() => answer(false))
  return reactive({ subject, ask, answer })
}
