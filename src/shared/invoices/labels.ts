/** The words for what recognition reports. A key that is not listed is shown as it is. */

export const recognitionStepLabel = labelling({
  qr: 'QR码',
  platform_verify: '平台验证',
  pdf: 'PDF解析',
  ofd: 'OFD解析',
})

/**
 * `quota_exhausted` has a word here although toRecognitionStep itself yields only success, partial
 * and fail.
 */
export const recognitionStepStatusLabel = labelling({
  success: '✓ 成功',
  partial: '⚠ 部分识别',
  fail: '✗ 失败',
  not_called: '— 未调用',
  quota_exhausted: '⊘ 配额不足',
})

/**
 * The map is typed by plain strings, so the type checker won't notice a status added to
 * InvoiceImportStatus without a word here; its key would be shown.
 */
export const importStatusLabel = labelling({
  AUTO_LOCAL_VERIFIED: '本地校验通过',
  PENDING_AMOUNT: '金额待复核',
  PENDING_PAYEE: '待确认收款人',
  NEED_PLATFORM_VERIFY: '需平台查验',
  PLATFORM_VERIFIED: '已通过平台查验',
  MANUAL_REVIEW: '需人工处理',
})

export const payeeMatchLabel = labelling({
  unknown: '未比对',
  exact: '完全一致',
  fuzzy: '名称相近',
  none: '未找到',
})

export const amountSourceLabel = labelling({
  qr: 'QR码确认',
  structured: '结构化(PDF/OFD)',
  platform: '平台验证',
  manual: '人工确认',
})

export const sourceLabel = labelling({
  qr: '二维码',
  ocr: 'OCR(本地)',
  api: 'OCR(百度云)',
  pdf: 'PDF文本',
  ofd: 'OFD',
  manual: '手工',
})

/**
 * Keyed by invoice column, not by parser field: `totalAmount` has to become `total_amount` before
 * it finds its word.
 */
export const invoiceFieldLabel = labelling({
  invoice_type: '发票类型',
  invoice_code: '发票代码',
  invoice_no: '发票号码',
  invoice_date: '开票日期',
  check_code: '校验码',
  amount: '不含税额',
  tax_amount: '税额',
  total_amount: '价税合计',
  total_amount_cn: '价税合计大写',
  seller_name: '销方名称',
  seller_tax_no: '销方税号',
  buyer_name: '购方名称',
  buyer_tax_no: '购方税号',
  payee_name: '收款人',
  drawer: '开票人',
  remark: '备注',
})

/**
 * Structured and platform amounts, like unknown sources, fall through to 'info'.
 */
export function amountSourceTagType(source: string) {
  if (source === 'qr') return 'success'
  return source === 'manual' ? 'warning' : 'info'
}

function labelling(labels: Record<string, string>) {
  // Only own keys count, so a key such as 'toString' comes back as text and not as an inherited
  // function.
  return (key: string) => (Object.hasOwn(labels, key) ? labels[key] : key)
}
