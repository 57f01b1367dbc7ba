import { shallowRef } from 'vue'
import type {
  Change,
  RevertLastBatchResult,
} from '../../../shared/adjustments/corrections/changes.ts'
import { errorMessage, showToast, useDeed, useLatestRead } from '../../kit/index.ts'

interface Tool<Preview, Result> {
  preview: () => Promise<Preview>
  apply: (selectedKeys: string[]) => Promise<Result>
  revert: () => Promise<RevertLastBatchResult>
  /** After a write or an undo. */
  changed?: () => void
}

/** The state of a panel that compares, lets the user tick, writes and undoes. It compares at once. */
export function useCorrection<
  Preview extends { changes: Change[] },
  Result extends { messages: string[] },
>(tool: Tool<Preview, Result>) {
  const preview = shallowRef<Preview>()
  const selected = shallowRef<ReadonlySet<Preview['changes'][number]>>(new Set())
  const result = shallowRef<Result>()
  const failure = shallowRef('')
  const comparisons = useLatestRead()
  const isComparing = comparisons.isRunning

  async function compare() {
    await comparisons.run({
      read: () => tool.preview(),
      take(answer) {
        preview.value = answer
        // What lowers somebody's pay is ticked by hand.
        selected.value = new Set(answer.changes.filter(({ flag }) => flag === 'normal'))
        failure.value = ''
      },
      fail(error) {
        failure.value = errorMessage(error, '比对失败')
        showToast('error', failure.value)
      },
    })
  }

  async function announce(message = '已完成') {
    showToast('success', message)
    tool.changed?.()
    await compare()
  }

  const applying = useDeed('写入失败', async () => {
    const answer = await tool.apply([...selected.value].map(({ key }) => key))
    result.value = answer
    await announce(answer.messages[0])
  })

  const reverting = useDeed('撤销失败', async () => {
    const { message } = await tool.revert()
    result.value = undefined
    await announce(message)
  })

  void compare()
  return { preview, selected, result, isComparing, failure, compare, applying, reverting }
}

export function namesOf(people: readonly { name: string }[]): string {
  return people.map(({ name }) => name).join('、')
}
