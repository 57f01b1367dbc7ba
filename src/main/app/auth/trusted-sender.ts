import type { MainWindow, RequestSender } from '../../../shell/types.ts'

let trusted: MainWindow | undefined

/** From now on only this window's main page may make requests. */
export function registerTrustedMainWindow(window: MainWindow) {
  trusted = window
}

export function assertTrustedSender(sender: RequestSender) {
  const isTrusted =
    trusted &&
    !trusted.isDestroyed &&
    sender.pageId === trusted.pageId &&
    sender.isMainFrame &&
    withoutQuery(sender.frameAddress) === withoutQuery(trusted.pageAddress)
  if (!isTrusted) throw new Error('该接口只允许可信主窗口的主页面调用')
}

function withoutQuery(address: string): string {
  return address.replace(/[?#].*$/s, '')
}
