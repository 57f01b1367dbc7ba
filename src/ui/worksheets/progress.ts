import { ref } from 'vue'

/** What the worksheet page is busy with; empty when nothing takes long. */
export const progress = ref('')

const SHOWN_AFTER_MS = 300

/** Shows `text`, or what the work reports later, once the work takes longer than a moment. */
export async function withProgress<Result>(
  text: string,
  work: (report: (text: string) => void) => Promise<Result>,
): Promise<Result> {
  let latest = text
  const slow = setTimeout(() => {
    progress.value = latest
  }, SHOWN_AFTER_MS)
  try {
    return await work((report) => {
      latest = report
      if (progress.value) progress.value = report
    })
  } finally {
    clearTimeout(slow)
    progress.value = ''
  }
}
