/** What the user is asked before a step that replaces data. */

import { batchesUnknownTo } from '../../shared/reimbursement/ledger.ts'
import type { SyncConflictChoice, SyncConflictView } from '../../shared/sync/conflicts.ts'
import { confirmDeed } from '../kit/index.ts'
import { conflictTitle } from './comparison.ts'

/**
 * Serves as the button text in confirmChoice and, after 已, as the toast once the conflict is
 * settled.
 */
export const CHOICE_WORDS = { 'keep-local': '保留本机数据', 'take-peer': '采用对端数据' } as const

export function confirmCreation(): Promise<boolean> {
  return confirmDeed({
    title: '本机作为基准端',
    message: '将以本机现有完整业务数据创建首次同步包，另一端导入后会以本机数据为准。是否继续？',
    deed: '创建首次同步包',
  })
}

/**
 * isContinued changes only the message: an import that broke off goes on with the same package and
 * skips finished chunks.
 */
export function confirmImport(isContinued: boolean): Promise<boolean> {
  return confirmDeed({
    title: '接收首次同步数据',
    message: isContinued
      ? '请选择上次的原首次同步包。已完成的分块会跳过，继续导入剩余分块；不会重建同步关系。是否继续？'
      : '导入后将自动备份本机数据库，并以基准端数据替换本机同步范围内的业务数据。本机独有业务数据不会自动合并。是否继续？',
    deed: '备份并导入',
  })
}

export function confirmRebuild(): Promise<boolean> {
  return confirmDeed({
    title: '重建首次同步',
    message:
      '先自动保存本机完整备份，备份成功后再清除同步关系和同步记录，不删除业务数据。两端都要分别重建；旧同步包请另行保留，不再放回同步目录。核对双方资料后，选择数据完整的一端创建首次同步包。是否继续？',
    deed: '确认重建',
    isRemoval: true,
  })
}

/** Empty unless either PC has reimbursed the invoice in a batch that the other does not know. */
function warnOfTwoPayments({ tableName, localValues, incomingValues }: SyncConflictView): string {
  if (tableName !== 'invoice') return ''
  // The arguments are swapped between the two calls: local lists the batches of this PC that the
  // peer lacks, peer the reverse.
  const [local, peer] = [
    batchesUnknownTo(incomingValues, localValues),
    batchesUnknownTo(localValues, incomingValues),
  ]
  // Both lists must be filled. Batch A only here and batch B only there mean two payments; batch A
  // here with nothing extra there gives no warning.
  return local.length && peer.length
    ? `两台电脑都报销了这张发票：本机批次 ${local.join('、')}，对端批次 ${peer.join('、')}。处理后只留下一边的报销记录，请先到一体化核对，多付的要撤回。`
    : ''
}

export function confirmChoice(conflict: SyncConflictView, choice: SyncConflictChoice) {
  const deed = CHOICE_WORDS[choice]
  const month = conflict.historyMonth
  // Only a deletion on the chosen side matters. With take-peer, a month deleted at the peer gives
  // the sentence that its history will be deleted; one deleted only here does not.
  const isDeleted = choice === 'keep-local' ? month?.localDeleted : month?.peerDeleted
  const effect = isDeleted
    ? '选定的一侧已删除本月，这会删除该月历史。'
    : '月份和全部人员明细一起采用。'
  const message = month
    ? `确认${month.label}整月${deed}？${effect}另一份保留记录，不影响其他月份或当前工资表。结果将在下次同步时发给对端。封存后的更正仍应在当前月处理。`
    : `${warnOfTwoPayments(conflict)}确认对“${conflictTitle(conflict)}”中的冲突记录${deed}？处理结果将在下次同步时发给对端。`
  return confirmDeed({ title: '处理同步冲突', message, deed })
}
