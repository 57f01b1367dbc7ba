import { shell } from '../app/environment.ts'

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

/** It may take minutes, and nothing else of the program is on the screen. */
export function showRestoring<Result>(work: () => Promise<Result>): Promise<Result> {
  return shell().showDuring('恢复数据', '正在留存当前数据并恢复备份，请勿关闭…', work)
}
