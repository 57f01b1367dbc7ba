/** Insurance and reimbursement batches are pushed alike; each speaks in its own words. */

import type { PortalConsoleMarker } from '../common/status.ts'

/**
 * Besides wording it holds the ids that keep the two kinds apart: each has its own status box, its
 * own frame and its own start of the progress key. Both constants must fill every field, as the
 * callers use them without knowing the kind.
 */
export interface PaymentTexts {
  marker: PortalConsoleMarker
  boxId: string
  frameId: string
  progressKey: string
  /** Beside 集中支付, one of these shows that the portal's own menu is around the page. */
  menuTexts: string[]
  /** Puts a status text's sign before it, or not. */
  marked(sign: string, text: string): string
  noRecords: string
  opening: string
  fallingBack: string
  notOpen: string
  notOpenReason: string
  notOpenByMenuReason: string
  opened: string
  openedByMenu: string
  sending(count: number, batchNo: string): string
  done(count: number): string
}

const insurance: PaymentTexts = {
  marker: '[insurance-push]',
  boxId: 'insurance-push-status',
  frameId: 'payroll-templateslist-iframe',
  progressKey: 'pushInsurance',
  menuTexts: ['直接支付外部数据'],
  // Adds the sign to texts put together at run time; the fixed texts here already contain theirs.
  marked: (sign, text) => `${sign} ${text}`,
  noRecords: '❌ 没有可推送的记录',
  opening: '🧭 在页内直接打开"直接支付外部数据"(iframe) ...',
  fallingBack: '🧭 iframe 未成功，改走菜单导航 ...',
  notOpen: '❌ 未能打开"直接支付外部数据"页面',
  notOpenReason:
    '未能打开"直接支付外部数据"页：菜单导航与页内 iframe 直达都失败（一体化可能已升级为 新版门户，需按新菜单适配；详见日志"门户结构诊断"）',
  notOpenByMenuReason:
    '未能通过原一体化菜单框架打开“直接支付外部数据”页。请确认当前已登录 0101 账号，并能从“预算执行 → 集中支付 → 支付管理”看到该菜单。',
  opened: '✅ 已打开"直接支付外部数据"页面，准备交给自动录入',
  openedByMenu: '✅ 已在原系统菜单框架中打开"直接支付外部数据"，准备交给自动录入',
  // Takes no batch number, though the caller passes one to either kind.
  sending: (count) => `📤 推送 ${count} 条保险记录到一体化...`,
  done: (count) => `✅ 完成！已推送 ${count} 条到 直接支付外部数据`,
}

const reimbursement: PaymentTexts = {
  marker: '[ruzezav-directpay-push]',
  boxId: 'ruzezav-directpay-push-status',
  frameId: 'ruzezav-directpay-templateslist-iframe',
  progressKey: 'pushReimbursement',
  menuTexts: ['直接支付外部数据', '直接支付录入'],
  // Drops the sign, so '❌' with a reason shows the reason alone.
  marked: (_sign, text) => text,
  noRecords: '没有可推送的报账记录',
  opening: '正在打开“直接支付外部数据”页面 ...',
  fallingBack: 'iframe 直达未成功，改走菜单导航 ...',
  notOpen: '未能打开“直接支付外部数据”页面',
  notOpenReason: '未能打开“直接支付外部数据”页：菜单导航与页内 iframe 直达都失败。',
  notOpenByMenuReason:
    '未能通过原一体化菜单框架打开“直接支付外部数据”页。请确认当前账号有该菜单权限。',
  opened: '已打开“直接支付外部数据”页面',
  openedByMenu: '已打开“直接支付外部数据”页面',
  // The caller turns a missing batch number into an empty string, which is shown as '-'.
  sending: (count, batchNo) =>
    `推送批次 ${batchNo || '-'} ：${count} 条报账记录到直接支付外部数据...`,
  done: (count) => `完成！已推送 ${count} 条到直接支付外部数据`,
}

/**
 * The keys are the allowed values of the kind input, whose type is derived from this object. A new
 * entry therefore becomes a new kind, and renaming 'direct-pay' also touches the frame check that
 * compares it.
 */
export const PAYMENT_TEXTS = { insurance, 'direct-pay': reimbursement }
