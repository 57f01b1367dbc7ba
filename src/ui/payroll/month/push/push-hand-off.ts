/** Gives prepared steps to the portal page, one push at a time. */

import type {
  PortalPushItem,
  PortalPushPipelineRequest,
} from '../../../../shared/portal/push-items.ts'
import { showToast } from '../../../kit/index.ts'
import {
  handOverPush,
  pushLoggerAppend,
  pushPipelineRequest,
  pushQueue,
  pushQueueRunning,
} from '../../../portal/index.ts'

let isPreparing = false

export function isPushUnderWay(): boolean {
  const isQueued = pushQueue.value.length > 0 || pushPipelineRequest.value !== undefined
  return isPreparing || isQueued || pushQueueRunning.value
}

export function refusesWhilePushing(): boolean {
  if (isPushUnderWay()) showToast('warning', '正在推送中，请等待当前推送完成后再试')
  return isPushUnderWay()
}

/** Keeps other pushes out while one is asked about and built. It is enqueued afterwards. */
export async function whilePreparingPush<Result>(work: () => Promise<Result>): Promise<Result> {
  isPreparing = true
  try {
    return await work()
  } finally {
    isPreparing = false
  }
}

/** False once the user is told why not; fails when the portal page can't be shown. */
export async function enqueuePortalPush(
  steps: readonly PortalPushItem[],
  hints: readonly string[],
  title: string,
  request?: PortalPushPipelineRequest,
): Promise<boolean> {
  if (!steps.length && !request) {
    showToast('warning', '没有可推送的文件')
    return false
  }
  if (refusesWhilePushing()) return false

  await whilePreparingPush(() => handOverPush(steps, request))
  const summary = hints.filter(Boolean).join('、') || '只送审工资'
  if (steps.length) {
    showToast('info', `已准备 ${steps.length} 步${title}（${summary}），正在跳转到"一体化系统"...`)
    pushLoggerAppend(
      `==== 触发${title}：准备 ${steps.length} 步（${summary}），切换到一体化系统 ====`,
    )
  } else {
    showToast('info', '无推送文件，正在跳转到"一体化系统"执行工资自动送审...')
    pushLoggerAppend(`==== 触发${title}：无推送文件，转为只送审工资，切换到一体化系统 ====`)
  }
  return true
}

export function kilobytes(size: number): string {
  return `${(size / 1024).toFixed(1)} KB`
}
