/** The phones' captures that wait on the page, and all that can be done with them. */

import { reactive, ref } from 'vue'
import { openEnvelope } from '../../../shared/reimbursement/envelope.ts'
import type { CaptureRunSummary, PendingCapture } from '../../../shared/travel-mobile/captures.ts'
import { api } from '../../bridge.ts'
import { callInBackground, showToast } from '../../kit/index.ts'
import { succeeds } from '../../reimbursement/index.ts'
import type { InvoiceRegister } from '../register.ts'
import { quietly } from '../requests.ts'
import { type CaptureEntry, toCaptureEntry } from './entries.ts'

export function usePhoneCaptures(register: InvoiceRegister) {
  const entries = ref<CaptureEntry[]>([])
  // Several captures can be in writing at once, so their ids form a set and each is taken out by
  // itself.
  const busy = reactive({
    isPulling: false,
    isRecovering: false,
    importingIds: new Set<string>(),
    uploadingId: '',
  })

  // Takes the answer as the whole list: a capture missing from it disappears with the choices made
  // for it, and the others find theirs again by `id`.
  function show(captures: PendingCapture[]) {
    const previous = new Map(entries.value.map((entry) => [entry.id, entry]))
    entries.value = captures.map((it) => {
      const last = previous.get(it.id)
      // While the focus is in an entry, only the capture's own fields are renewed.
      // `toCaptureEntry` would fill an account just emptied for retyping with the known one again.
      return last?.isBeingFilled ? { ...last, ...it } : toCaptureEntry(it, register.banks, last)
    })
  }

  async function reload() {
    // A failed read gives undefined, and the entries stay as they are.
    const answer = await quietly(callInBackground(api.mobileSync.listPending))
    if (answer) show(answer.data)
  }

  // Lets failures through, so that each caller decides whether the user hears of them.
  async function pullAndShow() {
    const { data } = openEnvelope(await callInBackground(api.mobileSync.pull))
    show(data.items)
    // The user may have begun to tick invoices meanwhile.
    if (data.imported) await register.refresh({ keepsTicks: true })
    return data
  }

  /** Many PCs have no way to the cloud, so a failure is not shown. */
  async function pullSilently() {
    busy.isPulling = true
    await pullAndShow().catch(() => {})
    busy.isPulling = false
  }

  async function pull() {
    busy.isPulling = true
    await succeeds('手机发票同步失败', async () => {
      const summary = await pullAndShow()
      const { pulled, imported, mismatched } = summary
      announce(summary, '条', [
        `扫码发票同步完成，拉取 ${pulled} 条，入库 ${imported} 条`,
        mismatched && `购方不一致 ${mismatched} 条`,
      ])
    })
    busy.isPulling = false
  }

  async function recover() {
    busy.isRecovering = true
    await succeeds('云端恢复失败', async () => {
      const { data } = openEnvelope(await api.mobileSync.recover())
      // `imported` also counts invoices that were here before: 3 imported with 2 reused make 1 new
      // one. With none new, the register is not read again.
      const added = data.imported - data.reusedExisting
      show(data.items)
      if (added) await register.refresh({ keepsTicks: true })
      announce(data, '张', [
        `云端恢复完成，云端历史记录 ${data.pulled} 条，新入库 ${added} 张`,
        data.reusedExisting && `本地已有跳过 ${data.reusedExisting} 张`,
      ])
    })
    busy.isRecovering = false
  }

  async function writeToRegister(entry: CaptureEntry) {
    const { id, payeeType, payeeBank, payeeAccount } = entry
    const advancePayeeName = payeeType === 'advance' ? entry.advancePayeeName.trim() : ''
    // Stands before the id is marked as importing, so leaving here needs no clearing up.
    if (payeeType === 'advance' && !advancePayeeName)
      return showToast('warning', '个人垫付需要填写垫付人，或切换为直接支付')
    busy.importingIds.add(id)
    await succeeds('写入失败', async () => {
      const choice = { captureId: id, payeeType, advancePayeeName, payeeBank, payeeAccount }
      const { data } = openEnvelope(await api.mobileSync.importCapture(choice))
      show(data.items)
      // Without `keepsTicks` the search uses the keyword now in the field and clears the ticks,
      // unlike the refresh after a pull or a recovery.
      await register.refresh()
      const written = `已写入发票登记 #${data.invoiceId}`
      // The invoice is stored even when the cloud could not be told, so this warns and still gives
      // its number instead of reporting a failed write.
      if (data.ackError) showToast('warning', `${written}，但云端回写失败：${data.ackError}`)
      else showToast('success', written)
    })
    busy.importingIds.delete(id)
  }

  function ignore({ id }: CaptureEntry) {
    return succeeds('忽略失败', async () =>
      show(openEnvelope(await api.mobileSync.ignoreCapture(id)).data.items),
    )
  }

  async function upload({ id }: CaptureEntry) {
    busy.uploadingId = id
    await succeeds('补传失败', async () => {
      const { data } = openEnvelope(await api.mobileSync.uploadAttachment(id))
      // Leaves only the inner function: the entries stay, no toast appears, and `uploadingId` is
      // still emptied below.
      if (data.canceled) return
      show(data.items)
      showToast('success', '附件已上传，入库时会一并归档')
    })
    busy.uploadingId = ''
  }

  const deeds = { reload, pullSilently, pull, recover, writeToRegister, ignore, upload }
  return reactive({ entries, busy, ...deeds })
}

/** Parts whose count is zero are left out. */
function announce({ failed, ackWarnings }: CaptureRunSummary, unit: string, parts: unknown[]) {
  const troubles = [
    failed && `失败 ${failed} ${unit}`,
    ackWarnings && `云端回写异常 ${ackWarnings} 条`,
  ]
  // Only `failed` turns the toast into a warning. With 0 failed and 2 `ackWarnings` it is a
  // success toast that ends in '云端回写异常 2 条'.
  showToast(failed ? 'warning' : 'success', [...parts, ...troubles].filter(Boolean).join('，'))
}
