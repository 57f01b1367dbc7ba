import { shallowRef, watch } from 'vue'
import type { HrSyncConfirmedChange } from '../../shared/personnel/hr-sync.ts'
import { session } from '../state/index.ts'

export interface HrSyncQuestion {
  title: string
  summary: string
  sourceName: string
  changes: readonly HrSyncConfirmedChange[]
  /** With the ticked changes, or with nothing. */
  answer: (confirmed?: HrSyncConfirmedChange[]) => void
}

/** The one that the dialog shows. */
export const hrSyncQuestion = shallowRef<HrSyncQuestion>()

let lastAnswered: Promise<unknown> = Promise.resolve()

watch(session, () => hrSyncQuestion.value?.answer())

/** Waits for the dialog while another prompt has it. */
export function openHrSyncDiffDialog(question: Omit<HrSyncQuestion, 'answer'>) {
  const asker = session.value
  const answered = lastAnswered.then(async () => {
    if (session.value !== asker || !asker.authenticated) return
    const confirmed = await new Promise<HrSyncConfirmedChange[] | undefined>((answer) => {
      hrSyncQuestion.value = { ...question, answer }
    })
    hrSyncQuestion.value = undefined
    return confirmed
  })
  lastAnswered = answered
  return answered
}
