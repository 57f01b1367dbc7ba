/*
 * Runs a whole merge: finds or opens the voucher list, fetches one PDF after another into a single
 * document, downloads it and, in a pending run, registers the notices. The vouchers go strictly in
 * turn because they share one viewer. A voucher that fails is noted and tried again without
 * stopping the run, whereas an error in any other step ends it with a message and the trace.
 * Registration follows only if no voucher is missing.
 */
import type { PDFDocument } from '@cantoo/pdf-lib'
import type { TargetUnit } from '../../../../shared/portal/units.ts'
import { messageOf } from '../../../../shared/text.ts'
import { listFirst, type PortalScriptResult } from '../common/status.ts'
import { sleep } from '../common/waiting.ts'
import type { SelectedNotices } from './notice-list.ts'
import { prepareNoticeListAndOpenVoucher } from './preparation.ts'
import { adviseByHand, completeRegistration } from './registration.ts'
import { getTrace, status, trace } from './report.ts'
import { CONFIG, type MergeMode, RECOVERY_HINT } from './settings.ts'
import { openVoucherPdf } from './viewer.ts'
import { findRowsRecursively, findVoucherRowsRecursively, getRowIndexText } from './voucher-list.ts'

/**
 * A run that ends with failed vouchers is still ok and carries just the counts. The field
 * registered is set when none failed, and mode only by a registered run.
 */
export interface MergeResult extends PortalScriptResult {
  successCount?: number
  failedCount?: number
  registered?: boolean
  mode?: MergeMode
}

interface Voucher {
  row: HTMLElement
  sequence: string
}

const NO_ROWS: Record<MergeMode, string> = {
  pending: '未找到凭证数据行。请先进入直接支付入账通知书登记页面或凭证列表页面，再点击“自动合并”。',
  registered: '未找到凭证数据行。请先在“已登记”页签筛选出要合并的记录，再点击“已登记合并”。',
}

export async function mergeVouchers(mode: MergeMode, unit: TargetUnit): Promise<MergeResult> {
  // It travels in this script, but costs a frame nothing until a run needs it.
  const composer = await import('./composer.ts').catch((error) => trace(messageOf(error)))
  if (!composer)
    return refuse('PDF 合并库加载失败，请重新打开一体化对接页后再试。', 'composer missing')
  try {
    // Vouchers that are already open are taken as they are. The notices behind them are then
    // unknown, and registration falls back on selecting the whole list.
    const openedByHand = findVoucherRowsRecursively()
    const opened = openedByHand ? undefined : await prepareNoticeListAndOpenVoucher(mode, unit)
    // The last search is reached when neither an open voucher list nor a notice list was found.
    const rows = openedByHand ?? opened?.rows ?? findRowsRecursively()
    if (!rows) return refuse(NO_ROWS[mode], 'rows missing')

    const merged = await composer.createDocument()
    const { failedCount, reasons } = await fetchAll(rows, (pdf) => composer.appendPdf(merged, pdf))
    const counts = { ok: true, successCount: rows.length - failedCount, failedCount }
    // What did succeed is downloaded even if others failed: of 12 rows with 2 failures the name
    // tells 10.
    await download(merged, mergedName(mode, counts.successCount))
    trace('合并结束', { ...counts, reasons })
    // Leaves before registration, so that no notice is registered while its voucher is missing
    // from the file.
    if (failedCount) {
      tellFailures(failedCount, reasons)
      return counts
    }
    if (mode === 'pending') return { ...counts, registered: await register(opened?.notices) }
    status('已登记凭证全部下载合并成功。', 'ok', 3000)
    return { ...counts, registered: false, mode }
  } catch (error) {
    const failure = `自动合并失败：${messageOf(error)}`
    trace(failure)
    status(`${failure}\n${RECOVERY_HINT}\n请打开控制台搜索 [voucher-merge] 查看调试日志。`, 'err')
    alert(
      `${failure}\n\n人工恢复：${RECOVERY_HINT}\n\n调试日志已输出到控制台，请搜索 [voucher-merge]。`,
    )
    return { ok: false, message: messageOf(error), trace: getTrace() }
  }
}

function refuse(text: string, message: string): MergeResult {
  alert(text)
  return { ok: false, message }
}

/** What fails is tried once more at the end, with more patience. */
async function fetchAll(rows: HTMLElement[], append: (pdf: Uint8Array) => Promise<void>) {
  // Being a set, it names a repeated reason once. Having any entry also tells assertNew that a
  // voucher may have come late.
  const reasons = new Set<string>()
  const taken: Uint8Array[] = []

  /** One that was too late for its own row may be shown in the place of the next. */
  function assertNew(pdf: Uint8Array) {
    const isSame = (other: Uint8Array) =>
      other.length === pdf.length && other.every((byte, index) => byte === pdf[index])
    // If row 4 times out and its PDF turns up while row 5 waits, it is taken for row 5; the second
    // try of row 4 then brings the same bytes and is refused. Until something has failed nothing
    // can be late, so equal files pass.
    if (reasons.size && taken.some(isSame))
      throw new Error('显示的是已合并过的凭证，有凭证来迟而占了别的凭证的位置，请核对缺了哪一张')
  }

  // Answers false instead of throwing, so the rows after it still get their turn.
  async function processSingleRow({ row, sequence }: Voucher, pass: 1 | 2) {
    try {
      const pdf = await openVoucherPdf(row, sequence, pass)
      assertNew(pdf)
      await append(pdf)
      // Noted after the append: a PDF that the composer refused has not been taken and may come
      // again on the second pass.
      taken.push(pdf)
      row.style.background = '#dff3e4'
      console.log(`序号 ${sequence}: 成功，重试模式=${pass === 2}`)
      return true
    } catch (error) {
      const message = messageOf(error)
      reasons.add(message)
      row.style.background = '#fbdcd9'
      console.warn(`序号 ${sequence}: 失败 - ${message}`)
      trace('凭证获取失败', { sequence, pass, message })
      return false
    }
  }

  const failed: Voucher[] = []
  for (const [index, row] of rows.entries()) {
    const voucher = { row, sequence: getRowIndexText(row, index) }
    // At index 5 with 2 failures so far, 5 - 2 = 3 have succeeded.
    status(
      `第 1 轮: ${index + 1}/${rows.length}（序号: ${voucher.sequence}）\n成功: ${index - failed.length} | 暂败: ${failed.length}`,
    )
    if (!(await processSingleRow(voucher, 1))) failed.push(voucher)
    await sleep(CONFIG.processDelay)
  }
  let failedCount = 0
  for (const [index, voucher] of failed.entries()) {
    status(`第 2 轮补录: ${index + 1}/${failed.length}\n正在重试序号: ${voucher.sequence}`, 'warn')
    if (!(await processSingleRow(voucher, 2))) failedCount += 1
  }
  // The reasons include those of first tries that later succeeded; the user sees them only if
  // failures remain.
  return { failedCount, reasons: [...reasons] }
}

/** The core knows the download by this name. */
function mergedName(mode: MergeMode, count: number): string {
  const day = new Date().toISOString().slice(0, 10).replaceAll('-', '')
  return `财政凭证合并版_${mode === 'registered' ? '已登记_' : ''}${day}_(总${count}张).pdf`
}

async function download(merged: PDFDocument, name: string) {
  status('正在生成最终 PDF，稍等片刻...', 'ok')
  const bytes = new Uint8Array(await merged.save())
  const href = URL.createObjectURL(new Blob([bytes], { type: 'application/pdf' }))
  Object.assign(document.createElement('a'), { href, download: name }).click()
  // The address is given up a little later, since the browser may still be reading from it right
  // after the click.
  setTimeout(() => URL.revokeObjectURL(href), 1000)
}

function tellFailures(count: number, reasons: string[]) {
  const why = `失败原因：${reasons.slice(0, 3).join('；')}`
  status(`处理完成，仍有 ${count} 条失败。\n${why}`, 'err')
  alert(
    `处理完成，但仍有 ${count} 条失败。请检查变红色的行。\n\n${why}\n\n人工恢复：可先手工点红色行，确认右侧 PDF 可以打开，再重新点击“自动合并”补跑。`,
  )
}

/**
 * Never lets an error through to mergeVouchers: the download has succeeded by now, so a failed
 * registration answers false and shows the steps to do by hand.
 */
async function register(merged?: SelectedNotices): Promise<boolean> {
  status('全部下载合并成功，正在完成登记...', 'ok')
  // Meanwhile the core stores the download.
  await sleep(1500)
  try {
    const others = await completeRegistration(merged)
    const done = '全部下载合并并登记完成。'
    if (!others.length) status(done, 'ok', 4000)
    else
      status(
        `${done}\n列表里另有 ${others.length} 条通知书没有合并，也没有登记：\n${listFirst(others)}\n请再点一次“自动合并”。`,
        'warn',
      )
    return true
  } catch (error) {
    trace('自动登记未完成', messageOf(error))
    status(`合并下载已成功，但自动登记未完成：${messageOf(error)}\n${adviseByHand(merged)}`, 'warn')
    return false
  }
}
