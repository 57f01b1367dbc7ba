/** One attempt of each kind of step, with the result that is written after it. */

import type { PushFileKind } from '../../../shared/payroll/runs/push.ts'
import type {
  DirectPayPushItem,
  InsurancePushItem,
  PortalPushItem,
  PortalPushOutcome,
  SalaryImportPushItem,
  VoucherPushItem,
} from '../../../shared/portal/push-items.ts'
import { buildPushScript } from './scripts.ts'
import { runStepScript, type ScriptEnd } from './step-script.ts'
import type { PushRun } from './surroundings.ts'
import { addsUp, verdictAfterAttempt } from './verdict.ts'
import {
  readUnit,
  recordBackpayBeforeUpload,
  recordSalaryImportFileOutcome,
  writeReimbursementBatchPushResult,
} from './write-back.ts'

const FILE_LABELS: Record<PushFileKind, string> = {
  salary: '工资导入',
  'retired-salary': '退休房补变动',
  backpay: '补发工资',
  'retired-backpay': '退休补发',
}

interface Attempt {
  outcome: PortalPushOutcome
  /** For the user, unless it is a success. */
  message: string
}

/** Attempts count from 1. */
export function runPortalPushStep(
  run: PushRun,
  item: PortalPushItem,
  attempt: number,
): Promise<Attempt> {
  switch (item.kind) {
    case 'insurance':
      return pushPayments(run, item)
    case 'direct-pay':
      return pushReimbursementBatch(run, item, attempt)
    case 'voucher':
      return pushVoucher(run, item)
    case 'salary-system-import':
      return runSalarySystemImportStep(run, item)
  }
}

export function stepNameOf(item: PortalPushItem): string {
  if (item.kind === 'salary-system-import') return item.mode === 'backpay' ? '补发工资' : '工资'
  return { insurance: '保险', voucher: '凭证', 'direct-pay': '报账' }[item.kind]
}

async function pushPayments(run: PushRun, item: InsurancePushItem | DirectPayPushItem) {
  const { kind, records, label } = item
  const name = stepNameOf(item)
  const batchNo = item.kind === 'direct-pay' ? item.batchNo : undefined
  run.toast('info', `【${name}】开始：${label}（${records.length} 条）`)
  const script = buildPushScript(run.bundles, 'payments', { kind, records, batchNo })
  const end = await runStepScript(run, script, name)
  if (end.outcome === 'success')
    run.toast('success', `✅ ${name}已推送 ${records.length} 条 / ${label}`)
  const message =
    end.outcome === 'unknown'
      ? `${name}推送结果不明（${end.reason}），已停止自动重试。请到一体化「直接支付外部数据」核对是否已有这 ${records.length} 条，确认没有再手动重推，避免重复支付`
      : failureOf(end, `${name}推送失败`)
  return { ...end, message }
}

async function pushReimbursementBatch(
  run: PushRun,
  item: DirectPayPushItem,
  attempt: number,
): Promise<Attempt> {
  const noData = '当前批次没有可推送的导入数据'
  const { outcome, reason, message, result } = item.records.length
    ? await pushPayments(run, item)
    : { outcome: 'failed' as const, reason: noData, message: noData, result: undefined }
  // Stored as refused, a batch would pass for not sent if the power went in the next attempt.
  if (verdictAfterAttempt(item, outcome, attempt) === 'try-again') return { outcome, message }
  const said = {
    success: `已推送 ${item.records.length} 条到直接支付外部数据`,
    failed: reason,
    unknown: message,
  }
  await writeReimbursementBatchPushResult(run, {
    batchNo: item.batchNo,
    success: outcome === 'success',
    message: said[outcome],
    // A script that ends before it sends anything names no outcome.
    result: { ok: false, reason, ...result, outcome },
  })
  return { outcome, message }
}

async function pushVoucher(run: PushRun, item: VoucherPushItem): Promise<Attempt> {
  const { label, fileName } = item
  run.toast('info', `【凭证】开始：${label}（${fileName}）`)
  const script = buildPushScript(run.bundles, 'voucher', {
    fileName,
    base64: item.fileBase64,
    runLabel: label,
    targetUnit: {
      unitFullName: item.targetUnitFullName,
      unitImportCode: item.targetUnitImportCode,
    },
  })
  const end = await runStepScript(run, script, '凭证')
  if (end.outcome === 'success') run.toast('success', `✅ 凭证已导入 / ${label}`)
  const advice =
    end.outcome === 'unknown' ? '\n已停止自动重试。请到一体化凭证列表核对，确认没有再手动重推' : ''
  return { outcome: end.outcome, message: failureOf(end, '凭证推送失败') + advice }
}

async function runSalarySystemImportStep(
  run: PushRun,
  item: SalaryImportPushItem,
): Promise<Attempt> {
  const { label, fileName, mode, month, batchCode } = item
  const name = FILE_LABELS[item.fileKind]
  run.toast('info', `【${name}】后台接口推送（无需跳转页面）：${label}（${fileName}）`)
  const unit = await readUnit(run).catch((error) => {
    console.warn('读取单位设置失败，继续由一体化单位列表判断', error)
    return { unitFullName: '', unitImportCode: '' }
  })
  const script = buildPushScript(run.bundles, 'salary-import', {
    mode,
    file: { fileName, base64: item.fileBase64 },
    filterUnitName: unit.unitFullName,
    filterUnitCode: unit.unitImportCode,
    month,
    batchCode,
  })
  const begunAt = addsUp(item) ? await recordBackpayBeforeUpload(run, item) : undefined
  const end = await runStepScript(run, script, name)
  const outcome = end.outcome === 'unknown' && !addsUp(item) ? 'failed' : end.outcome
  await recordSalaryImportFileOutcome(run, item, outcome, end.reason, begunAt)
  if (outcome === 'success') run.toast('success', `✅ ${name}已导入 / ${label}`)
  const message =
    outcome === 'unknown' && !end.result
      ? `${name}上传结果不明（${end.reason}）。补发在一体化里是累加的，已停止自动重试，请到一体化核实是否已导入`
      : failureOf(end, `${name}失败`)
  return { outcome, message }
}

/** The reason of a script that did not run to its end names its step already. */
function failureOf({ reason, result }: ScriptEnd, lead: string): string {
  return result ? `${lead}：${reason}` : reason
}
