import { externalSiteOf } from '../../shared/app/external-sites.ts'
import type { ViewOpening, WebviewOpenTabEvent } from '../../shared/portal/views.ts'
import type { EmbeddedView } from '../../shell/views/types.ts'
import { getDatabase } from '../app/database/index.ts'
import { shell } from '../app/environment.ts'
import { isPortalUrl, loadExternalSiteUrls } from '../app/sites/index.ts'
import { isAllowedWebviewUrl, mainWindow } from '../app/window/index.ts'
import { autofillExternalSiteFrame } from './autofill.ts'
import { routeDownload } from './downloads/routing.ts'

const views = new Map<number, EmbeddedView>()
const openingListeners = new Set<(id: number) => void>()
let lastId = 0

export async function openWebview(opening: ViewOpening): Promise<number> {
  const { partition, address, width, height, scale } = opening
  const site = externalSiteOf(partition)
  const allowsAddress = async (next: string) =>
    isAllowedWebviewUrl(next, partition, loadExternalSiteUrls(await getDatabase()))
  if (!(await allowsAddress(address))) throw new Error('这个地址不属于允许在程序里打开的网站')

  const id = ++lastId
  const view: EmbeddedView = await shell().views.open({
    partition,
    address,
    width,
    height,
    scale: Number(scale) || 1,
    allowsAddress: (next) => allowsAddress(next).catch(() => false),
    onEvent(event) {
      mainWindow()?.send('integration:webview-event', { ...event, webContentsId: id })
      if (site && event.kind === 'frame-loaded')
        void autofillExternalSiteFrame(view, event.address, site.key)
    },
    onWindowRequest(url) {
      const event: WebviewOpenTabEvent = {
        sourceWebContentsId: id,
        url,
        disposition: 'foreground-tab',
      }
      mainWindow()?.send('integration:webview-open-tab', event)
    },
    async onDownload(download) {
      const event = await routeDownload(download, site !== undefined)
      if (event) mainWindow()?.send('integration:webview-download-done', event)
    },
  })
  views.set(id, view)
  for (const listener of openingListeners) listener(id)
  return id
}

/** Tells of each new view before it loads anything. Answers the function that ends this. */
export function onWebviewOpened(listener: (id: number) => void): () => void {
  openingListeners.add(listener)
  return () => openingListeners.delete(listener)
}

export function findWebview(id: number): EmbeddedView | undefined {
  return views.get(id)
}

export function webview(id: number): EmbeddedView {
  const view = views.get(id)
  if (!view) throw new Error('未找到内嵌页面，它可能已经关闭')
  return view
}

/** Scripts carry the unit's figures, and run nowhere but in the portal. */
export function portalWebview(id: number): EmbeddedView {
  const view = webview(id)
  if (!isPortalUrl(view.address)) throw new Error('当前页面不是允许的一体化门户，已拒绝执行脚本')
  return view
}

export async function closeWebview(id: number) {
  const view = views.get(id)
  views.delete(id)
  await view?.close()
}

export async function closeAllWebviews() {
  await Promise.all([...views.keys()].map(closeWebview))
}
