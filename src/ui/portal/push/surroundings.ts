/** All that a run of the push queue needs from outside; tests bring their own. */

import type { api, salaryApi } from '../../bridge.ts'
import type { MessageKind } from '../../kit/index.ts'
import type { ScriptText } from '../script-text.ts'
import type { withTimeout } from '../scripts/common/waiting.ts'
import type { PushBundles } from './scripts.ts'

export type PushLogLevel = 'info' | 'ok' | 'warn' | 'err'

export type PushPhase =
  | '准备'
  | '等待页面'
  | '停止'
  | '上传'
  | '完成'
  | '失败'
  | '诊断'
  | '脚本'
  | '状态回写'
  | '结果回写'
  | '自动送审'
  | '流水线'
  | '状态核实'

export interface PushProgress {
  total: number
  done: number
  label: string
}

/** The business tab. */
export interface PushView {
  readonly address: string
  isReady(timeoutMs: number): Promise<boolean>
  run<Result>(script: ScriptText<Result>): Promise<Result>
  /** Ends when the old page, with every script in it, is gone. */
  reload(): Promise<void>
}

export interface PushSurroundings {
  core: Pick<
    typeof salaryApi,
    | 'getUnitSettings'
    | 'getSalaryQuotaMatchLocalSummary'
    | 'listMonthlyPayrollBackpayRemarks'
    | 'updateMonthlyPayrollPushStatus'
    | 'updateMonthlyPayrollReviewStatus'
    | 'recordMonthlyPayrollPushFileResult'
    | 'setTemporaryPayrollVoucherPush'
  > &
    Pick<typeof api.reimbursement, 'markBatchImportPushResult'>
  bundles: PushBundles
  waitForView(timeoutMs: number): Promise<PushView | undefined>
  wait(ms: number): Promise<void>
  withTimeout: typeof withTimeout
  progress: PushProgress
  log(level: PushLogLevel, phase: PushPhase, message: string, target?: string): void
  /** The labels of the scripts whose console lines are in the log of this run. */
  relayedLabels: ReadonlySet<string>
  toast(kind: MessageKind, message: string): void
  alert(kind: MessageKind, title: string, message: string): void
}

/** A run that has its view. */
export interface PushRun extends PushSurroundings {
  view: PushView
}
