import { appendFile, mkdir } from 'node:fs/promises'
import path from 'node:path'
import { formatLocalDateTime } from '../../../shared/dates.ts'
import { maskTokens } from '../../../shared/masking.ts'
import { now } from '../clock.ts'
import { shell } from '../environment.ts'
import { appInstance } from '../instance/index.ts'

let lastWrite = Promise.resolve()

/** Appends to the plain log that users read after a push; entries keep the order of the calls. */
export function appendPushLog(text?: string): Promise<void> {
  const time = formatLocalDateTime(now())
  lastWrite = lastWrite.then(async () => {
    try {
      const folder = await ensureFolder()
      await appendFile(
        path.join(folder, `push-${time.slice(0, 10)}.log`),
        `[${time}] ${maskTokens(String(text ?? ''))}\n`,
      )
    } catch (error) {
      console.warn('写入推送日志失败', error)
    }
  })
  return lastWrite
}

export async function openPushLogFolder(): Promise<string> {
  return shell().openPath(await ensureFolder())
}

async function ensureFolder(): Promise<string> {
  const folder = path.join(appInstance().userDataRoot, '推送日志')
  await mkdir(folder, { recursive: true })
  return folder
}
