export const VERSION = '20260803-voucher-merge-notice-doc-crossframe'
export const RECORD = '__salaryVoucherMerge'

/** `pending` works on 待登记 and registers afterwards; `registered` only merges. */
export type MergeMode = 'pending' | 'registered'

/** Times in milliseconds. */
export const CONFIG = {
  loadDelay: 4500,
  retryMax: 3,
  retryLoadDelay: 6000,
  retryMaxRound2: 6,
  processDelay: 1000,
  pageSize: 10_000,
  pageReloadDelay: 2800,
  agencyReloadDelay: 2600,
  agencyRevealTimeout: 8000,
  noticeRowsTimeout: 15_000,
  voucherDialogTimeout: 25_000,
}

export const RECOVERY_HINT =
  '请保持当前页面不关闭，确认左侧出现“凭证编码/凭证类型”列表；如果列表已经可见，请先手工点第一条凭证，让右侧 PDF 预览出现后，再点击“自动合并”。'
