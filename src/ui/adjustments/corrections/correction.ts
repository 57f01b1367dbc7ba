/*
 * Runs the compare, tick, write and undo cycle shared by the correction panels. useCorrection
 * compares as soon as it is called; a write sends the keys of the ticked changes, and both a write
 * and an undo end with a new comparison. The ticks pass from one comparison to the next through
 * tickedAfresh, and through listsLeft when a panel closes and opens again.
 */
import { onScopeDispose, shallowRef } from 'vue'
import {
  type Change,
  type CorrectionTool,
  type RevertLastBatchResult,
  type TickedList,
  tickedAfresh,
  type WriteOfOtherMonth,
} from '../../../shared/adjustments/corrections/changes.ts'
import { formatPeriodZh } from '../../../shared/periods.ts'
import { salaryApi } from '../../bridge.ts'
import { confirmDeed, errorMessage, showToast, useDeed, useLatestRead } from '../../kit/index.ts'

interface Tool<Preview, Result> {
  name: CorrectionTool
  preview: () => Promise<Preview>
  apply: (selectedKeys: string[]) => Promise<Result>
  revert: () => Promise<RevertLastBatchResult>
  /** After a write or an undo. */
  changed?: () => void
}

/** Of panels that were closed: who looks something up on another page comes back to the same ticks. */
const listsLeft = new Map<CorrectionTool, TickedList>()

/** The state of a panel that compares, lets the user tick, writes and undoes. It compares at once. */
export function useCorrection<
  Preview extends { changes: Change[] },
  Result extends { messages: string[] },
>(tool: Tool<Preview, Result>) {
  const preview = shallowRef<Preview>()
  // Holds the change objects of the current preview themselves, not their keys, so it has to be
  // replaced together with the preview.
  const selected = shallowRef<ReadonlySet<Preview['changes'][number]>>(new Set())
  const result = shallowRef<Result>()
  const failure = shallowRef('')
  const comparisons = useLatestRead()
  const isComparing = comparisons.isRunning

  function lastList(): TickedList | undefined {
    const { changes } = preview.value ?? {}
    // Until the first answer has come, the list left by an earlier panel of this tool counts.
    return changes ? { changes, ticked: selected.value } : listsLeft.get(tool.name)
  }

  async function compare() {
    await comparisons.run({
      read: () => tool.preview(),
      take(answer) {
        // This must come before preview is replaced, because lastList pairs the old changes with
        // the old ticks.
        selected.value = tickedAfresh(answer.changes, lastList())
        preview.value = answer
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
    // With no messages, messages[0] is undefined and announce falls back to 已完成.
    await announce(answer.messages[0])
  })

  const reverting = useDeed('撤销失败', async () => {
    const other = await salaryApi.findWriteOfOtherMonth(tool.name)
    // The undo asks first only if a write of another month is found.
    if (other && !(await confirmUndoOf(other))) return
    const { message } = await tool.revert()
    result.value = undefined
    await announce(message)
  })

  onScopeDispose(() => {
    // If the panel closes before its first answer, lastList returns the earlier list, which is
    // thus kept.
    const last = lastList()
    if (last) listsLeft.set(tool.name, last)
  })
  void compare()
  return { preview, selected, result, isComparing, failure, compare, applying, reverting }
}

/** That month may have been paid with the amounts that were written. */
function confirmUndoOf({ period, rowCount }: WriteOfOtherMonth): Promise<boolean> {
  const month = formatPeriodZh(period)
  return confirmDeed({
    title: `撤销${month}的写入`,
    message: `上次写入是在${month}，共 ${rowCount} 行，那个月的工资可能已按写入后的金额发放。撤销后，当前的工资表会改回写入以前的金额。`,
    deed: `撤销 ${rowCount} 行`,
  })
}

export function namesOf(people: readonly { name: string }[]): string {
  return people.map(({ name }) => name).join('、')
}
