import type { Dialogs } from './system.ts'

/**
 * The system's dialogs leave the program's window clickable. While one is open, a further question
 * counts as cancelled; what cannot be cancelled waits for its turn, so that no message is lost.
 */
export function oneDialogAtATime(dialogs: Dialogs): Dialogs {
  const pending = new Map<string, Promise<unknown>>()

  function inTurn<Answer>(dialog: object, show: () => Promise<Answer>): Promise<Answer> {
    const key = JSON.stringify(dialog)
    const answer =
      pending.get(key) ??
      Promise.allSettled(pending.values())
        .then(show)
        .finally(() => pending.delete(key))
    pending.set(key, answer)
    return answer as Promise<Answer>
  }

  return {
    async showMessageBox(box, closing) {
      // It only tells of work that is going on, and goes away with it.
      if (closing) return dialogs.showMessageBox(box, closing)
      if (pending.size && box.cancelButton !== undefined) return box.cancelButton
      return inTurn(box, () => dialogs.showMessageBox(box))
    },
    showOpenDialog: async (dialog) =>
      pending.size ? [] : inTurn(dialog, () => dialogs.showOpenDialog(dialog)),
    showSaveDialog: async (dialog) =>
      pending.size ? undefined : inTurn(dialog, () => dialogs.showSaveDialog(dialog)),
  }
}
