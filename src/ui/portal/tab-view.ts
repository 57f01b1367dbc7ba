/*
 * Ties one portal tab to a web view for as long as its component is mounted. Mounting opens the
 * view, and from then on events from the bridge drive everything: they update the tab, enter the
 * view in `views` and ask the installer to put the tools into the page. `viewId` links these
 * parts; 0 means that there is no view, and events with another id are ignored.
 */
import { onBeforeUnmount, onMounted, type Ref, ref, watch } from 'vue'
import { isOnPortalHost, isPlaceholderAddress } from '../../shared/portal/addresses.ts'
import type { ViewEvent } from '../../shared/portal/views.ts'
import { salaryApi } from '../bridge.ts'
import { errorMessage, showError, showToast } from '../kit/index.ts'
import { ScriptInstaller } from './installer.ts'
import type { ScriptText } from './script-text.ts'
import { activation, businessPartition, type PortalTab, views } from './tabs.ts'
import { buildPortalPageScripts } from './tools/page-scripts.ts'
import { handlePortalConsoleMessage } from './view-events.ts'

/**
 * Kinds of event without an entry request no installation.
 */
const INSTALL_DELAYS_MS: Partial<Record<ViewEvent['kind'], number>> = {
  ready: 350,
  'load-finished': 500,
  'frame-loaded': 900,
}
/** A page that crashes again this soon is not opened a third time unasked. */
const CRASH_PAUSE_MS = 30_000

/** The life of one tab's view: opens it, follows its loads, keeps the tools in it and closes it. */
export function useTabView(tab: PortalTab, area: Readonly<Ref<HTMLElement | null>>) {
  const scale = devicePixelRatio
  const viewId = ref(0)
  /** Why there is nothing to show. */
  const failure = ref('')
  let isOpening = false
  // Lets an `open` that is still waiting when the component goes away close the view it receives.
  let isUnmounted = false
  let crashedAt = 0

  const run = <Result>(script: ScriptText<Result>) =>
    salaryApi.runWebviewScript(viewId.value, script) as Promise<Result>
  // The partition is compared at the time of asking, because the business partition changes with
  // the unit. A tab in another partition, or on a page outside the portal's host, gets no tools.
  const installer = new ScriptInstaller({
    canInstall: () =>
      views.has(tab.id) &&
      !failure.value &&
      tab.partition === businessPartition() &&
      isOnPortalHost(tab.url, salaryApi.portalOrigin),
    buildScripts: buildPortalPageScripts,
    runInAllFrames: (code) => salaryApi.execInAllPortalFrames(viewId.value, code),
    runInTopFrame: run,
  })

  async function open() {
    if (isPlaceholderAddress(tab.url)) return fail('还没有设置它的地址')
    if (isOpening) return
    isOpening = true
    try {
      // Falls back to the window's size while the area is missing or has no width.
      const width = area.value?.clientWidth || innerWidth
      const height = area.value?.clientHeight || innerHeight
      const opening = { partition: tab.partition, address: tab.url, width, height, scale }
      const opened = await salaryApi.openWebview(opening)
      // Only now: a temporary login ends with its last view.
      close()
      // Set before the load starts, or the listener below would drop the first events of that
      // load. It must also follow `close`, which resets the id to 0.
      viewId.value = opened
      if (isUnmounted) close()
      else await salaryApi.loadWebview(opened)
    } catch (error) {
      fail(errorMessage(error, '网页没有打开'))
    } finally {
      isOpening = false
    }
  }

  // May be called repeatedly: without a view there is nothing left to close. The closing itself is
  // not awaited, and a failure is only logged.
  function close() {
    installer.stop()
    views.delete(tab.id)
    if (viewId.value) salaryApi.closeWebview(viewId.value).catch(console.warn)
    viewId.value = 0
  }

  async function reload() {
    if (!viewId.value) return open()
    await salaryApi.loadWebview(viewId.value).catch((error) => showError(error, '刷新失败'))
  }

  // Leaves the view open, so that `reload` can try the same one again.
  function fail(reason: string) {
    failure.value = reason
    tab.loading = false
    installer.stop()
  }

  // Removes the dead view from `views` first, so nobody runs scripts in it. After a crash that led
  // to a reopening, another one 20 seconds later closes the tab's view with a message, while one
  // 40 seconds later reopens it again.
  function reopenAfterCrash() {
    views.delete(tab.id)
    if (Date.now() - crashedAt < CRASH_PAUSE_MS) {
      close()
      return fail('网页接连意外退出')
    }
    crashedAt = Date.now()
    showToast('warning', `“${tab.title}”的网页意外退出，已重新加载，没有保存的内容需要重新填写`)
    void open()
  }

  // Cases that `break` go on to the installation request at the end; those that `return` skip it.
  function follow(event: ViewEvent) {
    switch (event.kind) {
      case 'load-started':
        tab.loading = true
        break
      case 'ready':
      case 'load-finished':
        tab.loading = false
        views.set(tab.id, { webContentsId: viewId.value, run, reload })
        break
      case 'navigated':
        tab.url = event.address
        failure.value = ''
        break
      case 'load-failed':
        tab.url = event.address
        return fail('网站没有回答，或者它的证书不可信')
      case 'title':
        if (!tab.keepTitle) tab.title = event.title
        break
      case 'console':
        return handlePortalConsoleMessage(event.text, event.level)
      case 'crashed':
        return reopenAfterCrash()
    }
    const delayMs = INSTALL_DELAYS_MS[event.kind]
    if (delayMs) installer.request(delayMs)
  }

  const unsubscribe = salaryApi.onWebviewEvent((event) => {
    if (event.webContentsId === viewId.value) follow(event)
  })
  watch(activation, ({ tabId }) => tabId === tab.id && installer.request(250))
  onMounted(open)
  // The flag comes first and the listener is removed before the view closes, so no late event can
  // enter the view in `views` again.
  onBeforeUnmount(() => {
    isUnmounted = true
    unsubscribe()
    close()
  })
  return { viewId, scale, failure, reload }
}
