/*
 * Holds the guides as raw text, one per page key, and parses a guide when a page asks for it.
 */
import housingDownload from '../../../resources/page-tips/annual.housing-download.md?raw'
import monthlyPayroll from '../../../resources/page-tips/payroll.monthly.md?raw'
import retiree from '../../../resources/page-tips/payroll.retiree.md?raw'
import invoice from '../../../resources/page-tips/reimbursement.invoice.md?raw'
import travel from '../../../resources/page-tips/reimbursement.travel.md?raw'
import { type PageTip, parsePageTip } from './page-tip.ts'

/**
 * The local variant depends on the exact sentence in payroll.monthly.md: replace() returns the
 * text unchanged when the phrase is not found, so rewording the guide would silently drop the
 * difference.
 */
const GUIDES = {
  'annual.housing-download': housingDownload,
  'payroll.monthly': monthlyPayroll,
  'payroll.monthly-local': monthlyPayroll.replace(
    '将工资表、社保、个税文件放进数据导入目录',
    '将社保、个税文件放进数据导入目录',
  ),
  'payroll.retiree': retiree,
  'reimbursement.invoice': invoice,
  'reimbursement.travel': travel,
}

export type PageTipKey = keyof typeof GUIDES

/**
 * Undefined comes back for an empty key as well as for a guide that lacks a title or items.
 */
export function findPageTip(key: PageTipKey | ''): PageTip | undefined {
  return key ? parsePageTip(GUIDES[key]) : undefined
}
