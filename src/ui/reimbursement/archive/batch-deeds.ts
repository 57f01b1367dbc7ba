/** What can be done with a confirmed batch. None of it may lead to a second payment unasked. */

import type { BatchSummary, PushDoubt } from '../../../shared/reimbursement/batches.ts'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import { numberedLines } from '../../../shared/text.ts'
import { api } from '../../bridge.ts'
import { askForText, confirmDeed, showToast } from '../../kit/index.ts'
import { handOverPush, pushQueue } from '../../portal/index.ts'
import { notifyBatchReverted } from '../batch-reverts.ts'
import { succeeds } from '../failures.ts'

/**
 * One of these three, or none, goes between two sentences of the question in `revertBatch`, so
 * each is complete in its own brackets.
 */
const PUSHED_WARNING =
  '【注意：该批次已推送到一体化系统，本地撤销不会删除一体化里的记录，请先到一体化「直接支付外部数据」删除这批记录，否则重新报账会重复。】'
const UNCONFIRMED_WARNING =
  '【注意：该批次推送过但结果未确认，请先到一体化「直接支付外部数据」核对，如已有这批记录请先删除，否则重新报账会重复。】'
const UNTRACED_WARNING =
  '【注意：恢复过备份，无法确定该批次是否推送过，请先到一体化「直接支付外部数据」核对，如已有这批记录请先删除，否则重新报账会重复。】'
const PUSHED_TOAST_MS = 8000

export async function openImportWorkbook(batchNo: string): Promise<void> {
  // An error inside becomes a toast; a workbook opened as it was needs no word, a rebuilt one
  // does.
  await succeeds('打开导入表失败', async () => {
    const { data } = openEnvelope(await api.reimbursement.openBatchReport(batchNo, 'import'))
    if (data.regenerated) showToast('success', '原导入表未找到，已按该批已报销发票重建并打开')
  })
}

export async function pushBatch(batchNo: string): Promise<void> {
  if (refusesWhileQueued(batchNo)) return
  await succeeds('准备推送失败', async () => {
    // A declined question returns normally, so `succeeds` sees no failure and no toast follows.
    if (!(await mayBePushed(batchNo))) return
    const { data } = openEnvelope(await api.reimbursement.prepareBatchImportPush(batchNo))
    const { importPath, regenerated, importFileHash, records } = data
    await handOverPush([
      {
        kind: 'direct-pay',
        label: `报账批次 ${batchNo}`,
        batchNo,
        importPath,
        regenerated,
        importFileHash,
        recordCount: data.recordCount,
        records,
      },
    ])
    // Comes after the hand-over, so that an error there shows the failure toast alone.
    showToast(
      'success',
      regenerated ? '导入表已重建，正在打开一体化系统推送' : '导入表已准备，正在打开一体化系统推送',
    )
  })
}

export async function revertBatch(batchNo: string): Promise<void> {
  if (refusesWhileQueued(batchNo)) return
  // Read before the question, since the warning has to stand in it. An error here goes to the
  // caller, and nothing is asked.
  const warning = revertWarningOf(await readBatch(batchNo))
  const typed = await askForText({
    title: '撤销报账',
    message: `确认要撤销批次 ${batchNo} 吗？此操作会把批次里的发票退回"待报销"、差旅登记退回"未报账"，两者都可以重新报账。${warning}请输入 ok 确认：`,
    deed: '确认撤销',
    isRemoval: true,
    // Spaces and case do not matter: “ OK ” passes, “okay” does not.
    objection: (text) => (/^\s*ok\s*$/i.test(text) ? undefined : '请输入 ok 确认'),
  })
  if (typed === undefined) return
  const { affected, wasPushed } = openEnvelope(
    await api.reimbursement.revertBatch(batchNo, typed),
  ).data
  // Reached only when the call above has not thrown, so other panels reload for real reverts only.
  notifyBatchReverted()
  const done = `已撤销 ${affected} 条报账记录`
  // The answer of the revert decides here, as the state read for the warning may be out of date by
  // now.
  if (!wasPushed) return showToast('success', done)
  showToast(
    'warning',
    `${done}。该批次已推送过，请到一体化删除对应记录后再重新报账。`,
    PUSHED_TOAST_MS,
  )
}

/** The last chance to tell: the invoices go into a new batch, which knows of no earlier push. */
function revertWarningOf(batch?: BatchSummary): string {
  // The surest finding wins: a batch with status `success` gets the first warning whatever its
  // other marks say. A batch that was not found gets none.
  if (batch?.push_status === 'success') return PUSHED_WARNING
  if (batch?.mayHaveArrived) return UNCONFIRMED_WARNING
  return batch?.isPushUntraced ? UNTRACED_WARNING : ''
}

function refusesWhileQueued(batchNo: string): boolean {
  // Queue items of other kinds are passed over before `batchNo` is compared.
  const isQueued = pushQueue.value.some(
    (item) => item.kind === 'direct-pay' && item.batchNo === batchNo,
  )
  if (isQueued) showToast('warning', '正在推送中，请等待当前推送完成后再试')
  return isQueued
}

/** Read anew: the list on screen may be older than the last push. */
async function readBatch(batchNo: string): Promise<BatchSummary | undefined> {
  // Asked without a month, so that a batch of any month can be found.
  const { data } = openEnvelope(await api.reimbursement.listBatches())
  return data.find(({ batch_no }) => batch_no === batchNo)
}

/** Asks once, with all reasons. */
async function mayBePushed(batchNo: string): Promise<boolean> {
  const doubts = openEnvelope(await api.reimbursement.listPushDoubts(batchNo)).data
  if (!doubts.length) return true
  return confirmDeed({
    title: `推送批次 ${batchNo}`,
    message: adviceBeforeNames(doubts),
    deed: '继续推送',
  })
}

/** A hundred names would push the reasons that follow out of sight. */
function adviceBeforeNames(doubts: readonly PushDoubt[]): string {
  // With two doubts, of which the second names A and B, this gives “第 2 条涉及：A、B。”. A single doubt
  // goes without the number, and doubts without names add no line.
  const names = doubts.flatMap(({ names = [] }, at) => {
    const place = doubts.length > 1 ? `第 ${at + 1} 条` : ''
    return names.length ? `${place}涉及：${names.join('、')}。` : []
  })
  return [numberedLines(doubts.map(({ advice }) => advice)), ...names].join('\n')
}
