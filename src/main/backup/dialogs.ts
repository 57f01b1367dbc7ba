import { formatLocalDate } from '../../shared/dates.ts'
import { now } from '../app/clock.ts'
import { shell } from '../app/environment.ts'

const DAY_MS = 24 * 60 * 60 * 1000

/** Only the button that names the deed confirms it. */
export async function confirmWarning(warning: {
  title: string
  message: string
  detail?: string
  deed: string
}): Promise<boolean> {
  const { title, message, detail, deed } = warning
  const buttons = [deed, '取消']
  const pressed = await shell().showMessageBox({
    type: 'warning',
    title,
    message,
    detail,
    buttons,
    defaultButton: 1,
    cancelButton: 1,
  })
  return pressed === 0
}

/**
 * The day of a restore decides which back pay may already be in the portal, so it must be right. No
 * refusal: the clock may have been wrong when the backup was made.
 */
export async function confirmClockBeforeRestore(backupCreatedAt: unknown) {
  const time = timeOfRestore(backupCreatedAt)
  if (time.getTime() <= now().getTime() + DAY_MS) return
  const isConfirmed = await confirmWarning({
    title: '请先核对电脑日期',
    message: `这台电脑的日期是 ${formatLocalDate(now())}，而这份备份是 ${formatLocalDate(time)} 做的。`,
    detail:
      '恢复后，程序按恢复当天的日期判断哪些月份的补发可能已经上传。日期不对，补发会重复发放。请先取消，把电脑日期改正后再恢复；确定电脑日期没有错时才继续。',
    deed: '日期没有错，继续恢复',
  })
  if (!isConfirmed) throw new Error('已取消恢复，当前数据未改动。请改正电脑日期后重新恢复')
}

/**
 * No backup is restored before it was made. So its time counts where the clock is behind it, whatever
 * the user says of the clock. A backup may also name no time.
 */
export function timeOfRestore(backupCreatedAt: unknown): Date {
  const createdAt = new Date(typeof backupCreatedAt === 'string' ? backupCreatedAt : NaN)
  return createdAt > now() ? createdAt : now()
}

/** It may take minutes, and nothing else of the program is on the screen. */
export function showRestoring<Result>(work: () => Promise<Result>): Promise<Result> {
  return shell().showDuring('恢复数据', '正在留存当前数据并恢复备份，请勿关闭…', work)
}
