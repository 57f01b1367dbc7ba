import { mkdirSync } from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type {
  RecordingSaved,
  ScreenshotOptions,
  ScreenshotTaken,
} from '../../shared/portal/recording.ts'
import { messageOf } from '../../shared/text.ts'
import { now } from '../app/clock.ts'
import { shell } from '../app/environment.ts'
import { replaceFile } from '../app/files.ts'
import { importFolderPath } from '../app/instance/index.ts'
import { recordableView, recordingKey, sanitizeRecordingName } from './recorder.ts'

export async function captureRecordingScreenshot(
  request: ScreenshotOptions & { webContentsId: number },
): Promise<ScreenshotTaken> {
  try {
    const view = recordableView(request.webContentsId)
    if (!view) throw new Error('未找到一体化的内嵌页面，它可能已经关闭')
    const picture = (await view.screenshot()) ?? (await sleep(400).then(view.screenshot))
    if (!picture)
      throw new Error(
        '截图为空（页面可能不在前台或正在跳转）。录制时请保持一体化标签页在前台、应用窗口不要最小化。',
      )

    const { sequence = 1, kind } = request
    const number = String(Number.isFinite(sequence) && sequence > 0 ? Math.floor(sequence) : 1)
    const fileName = `${number.padStart(4, '0')}-${sanitizeRecordingName(kind || 'step')}.png`
    const folder = path.join(
      importFolderPath(),
      '一体化页面采集',
      `${recordingKey(request)}-screenshots`,
    )
    const file = path.join(folder, fileName)
    mkdirSync(folder, { recursive: true })
    replaceFile(file, picture)
    return { ok: true, path: file, fileName, folder }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}

export async function saveRecording(request: {
  json: string
  defaultFileName?: string
}): Promise<RecordingSaved> {
  try {
    const stamp = now().toISOString().slice(0, 19).replaceAll(':', '-')
    const file = await shell().showSaveDialog({
      title: '保存录制文件',
      defaultPath: request.defaultFileName || `一体化录制_${stamp}.json`,
      filters: [{ name: 'JSON', extensions: ['json'] }],
    })
    if (!file) return { ok: false, reason: '用户取消', canceled: true }
    replaceFile(file, request.json)
    return { ok: true, path: file }
  } catch (error) {
    return { ok: false, reason: messageOf(error) }
  }
}
