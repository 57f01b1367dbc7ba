import { ref, shallowRef } from 'vue'
import type { DirectPayPushPackage } from '../../shared/reimbursement/portal-records.ts'
import { hasPermission } from '../state/index.ts'

/** One step that the portal page runs; what else it carries depends on its kind. */
export type PortalPushItem = PayrollPushItem | DirectPayPushItem

interface PayrollPushItem {
  kind: 'insurance' | 'voucher' | 'salary-system-import'
  label: string
  /** Only on steps of a monthly payroll run. */
  runId?: number
  pushTarget?: 'salary' | 'voucher' | 'insurance'
}

interface DirectPayPushItem
  extends Pick<
    DirectPayPushPackage,
    'batchNo' | 'importPath' | 'regenerated' | 'importFileHash' | 'recordCount' | 'records'
  > {
  kind: 'direct-pay'
  label: string
}

export interface PortalPushPipelineRequest {
  mode: 'full-auto'
  label: string
  runId: number
  month: number
  skipSendReview: boolean
}

/**
 * Pages that prepare a push put it here; the portal page takes it out and runs it. A change
 * replaces the whole list.
 */
export const pushQueue = shallowRef<readonly PortalPushItem[]>([])
export const pushPipelineRequest = shallowRef<PortalPushPipelineRequest>()
/** Set by the portal page alone, from the start to the end of a run. */
export const pushQueueRunning = ref(false)

export function emptyPushQueue(): void {
  pushQueue.value = []
  pushPipelineRequest.value = undefined
}

let portalTabSwitcher: (() => unknown) | undefined

export function registerPortalTabSwitcher(switcher?: () => unknown): void {
  portalTabSwitcher = switcher
}

/** False when the page that is shown would not be left. */
export async function switchToPortalTab(): Promise<boolean> {
  if (!portalTabSwitcher) console.warn('[push-queue] 切换函数未注册')
  return (await portalTabSwitcher?.()) !== false
}

/** Shows the portal page and queues the items. Without that page nobody would take them out. */
export async function handOverPush(items: readonly PortalPushItem[]): Promise<void> {
  if (!hasPermission('portal.access'))
    throw new Error('当前账号不能打开一体化系统，没有推送。请换有权限的账号登录后再试')
  if (!(await switchToPortalTab())) throw new Error('没有切换到一体化系统，没有推送')
  pushQueue.value = [...pushQueue.value, ...items]
}
