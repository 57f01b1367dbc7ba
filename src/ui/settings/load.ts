import { reactive } from 'vue'
import { callInBackground, errorMessage, latestOnly } from '../kit/index.ts'

export interface Load {
  state: 'loading' | 'loaded' | 'failed'
  /** Why it failed. */
  reason: string
  run(): Promise<void>
}

/** Reads what a tab shows and hands it to `take`; of overlapping reads the last one counts. */
export function useLoad<Answer>(read: () => Promise<Answer>, take: (answer: Answer) => void): Load {
  const reads = latestOnly()
  const load: Load = reactive({
    state: 'loading',
    reason: '',
    async run() {
      const isLatest = reads.begin()
      load.state = 'loading'
      try {
        const answer = await callInBackground(read)
        if (!isLatest()) return
        take(answer)
        load.state = 'loaded'
      } catch (error) {
        if (!isLatest()) return
        load.reason = errorMessage(error, '请稍后重试')
        load.state = 'failed'
      }
    },
  })
  return load
}
