import { computed, reactive, ref } from 'vue'

/** Whether a form still holds what it was opened with: only then may Esc close it. */
export function useUntouched(values: () => unknown) {
  const opened = ref(textOf(values()))
  return reactive({
    isUntouched: computed(() => textOf(values()) === opened.value),
    /** For a form that is opened again and again. */
    begin() {
      opened.value = textOf(values())
    },
  })
}

/** A field that was emptied again is as empty as one that had nothing. */
function textOf(values: unknown): string {
  return JSON.stringify(values, (_, value) => (value === '' ? null : (value ?? null)))
}
