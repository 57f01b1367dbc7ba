import { ref, shallowRef } from 'vue'
import type { PortalPushItem, PortalPushPipelineRequest } from '../../shared/portal/push-items.ts'
import { hasPermission } from '../state/index.ts'

/**
 * Pages that prepare a push put it here; the portal page runs it and takes each item out when its
 * result is written. A change replaces the whole list.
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
export async function handOverPush(
  items: readonly PortalPushItem[],
  request?: PortalPushPipelineRequest,
): Promise<void> {
  if (!hasPermission('portal.access'))
    throw new Error('当前账号不能打开一体化系统，没有推送。请换有权限的账号登录后再试')
  if (!(await switchToPortalTab())) throw new Error('没有切换到一体化系统，没有推送')
  // In one go: on the request alone, the salary would go to review without its files.
  pushQueue.value = [...pushQueue.value, ...items]
  if (request) pushPipelineRequest.value = request
}
