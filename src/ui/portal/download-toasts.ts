import { formatPeriodZh } from '../../shared/periods.ts'
import type { WebviewDownloadDoneEvent } from '../../shared/portal/downloads.ts'
import type { MessageKind } from '../kit/index.ts'

export function downloadToast(event: WebviewDownloadDoneEvent): [MessageKind, string] {
  const { ok, state, originalName, savedPath, kind, period, reason, externalSite } = event
  if (!ok)
    return [
      'warning',
      externalSite
        ? `外部站点下载未完成（${state}）：${originalName}`
        : `一体化下载未完成（${state}）：${originalName}`,
    ]
  if (event.staged)
    return [
      'info',
      `已下载到「数据导入\\下载待识别」：${originalName}${reason ? `。${reason}` : ''}`,
    ]
  if (kind === 'budget-personnel')
    return [
      'info',
      `预算人员信息表已保存到 ${savedPath}。预算三表由 D 盘“预算”文件夹里的 VBS 脚本处理，请自行取用`,
    ]
  if (kind === 'history-salary')
    return [
      'info',
      `历史工资文件（${period ? formatPeriodZh(period) : '该期间'}）已保留在下载待识别，可在历史工资页面同步入库`,
    ]
  if (kind === 'unknown') return ['warning', `下载文件未识别，已移到待确认：${reason || savedPath}`]
  return ['success', `已自动入库：${originalName} → ${savedPath}（watcher 会自动导入）`]
}
