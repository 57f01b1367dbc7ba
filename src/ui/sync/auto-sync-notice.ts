import type { AutoSyncResultEvent } from '../../shared/sync/auto-sync.ts'

interface AutoSyncNotice {
  type: 'success' | 'warning' | 'error'
  title: string
  message: string
  /** 0: stays until the user closes it. */
  duration: number
}

export function autoSyncNotice(result: AutoSyncResultEvent): AutoSyncNotice {
  const { ok, receivedChanges, conflicts, failedPackages, warnings, message } = result
  const problems = [
    ...(conflicts ? [`${conflicts} 条冲突，请打开「同步数据」处理`] : []),
    ...(failedPackages ? [`${failedPackages} 个同步包未能导入`] : []),
    ...warnings,
  ]
  if (ok && !problems.length)
    return {
      type: 'success',
      title: '已自动同步',
      message: `收到 ${receivedChanges} 条变更`,
      duration: 4000,
    }
  return {
    type: ok ? 'warning' : 'error',
    title: receivedChanges ? `已自动同步，收到 ${receivedChanges} 条变更` : '自动同步需要处理',
    message: problems.join('；') || message,
    duration: 0,
  }
}
