import { ref, shallowRef } from 'vue'

/** One step that the portal page runs; what else it carries depends on its kind. */
export interface PortalPushItem {
  kind: 'insurance' | 'voucher' | 'salary-system-import' | 'direct-pay'
  label: string
  /** Only on steps of a monthly payroll run. */
  runId?: number
  pushTarget?: 'salary' | 'voucher' | 'insurance'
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

export function switchToPortalTab(): void {
  if (portalTabSwitcher) portalTabSwitcher()
  else console.warn('[push-queue] 切换函数未注册')
}
