/** Keeps the pages of a report view in step with its sheet and its calibration. */

import type { Directive } from 'vue'
import type {
  ReimbursementReportProfile,
  ReportTab,
} from '../../../shared/reimbursement/print-settings.ts'
import { messageOf } from '../../../shared/text.ts'
import { loadReimbursementPrintSettings, reimbursementPrintStore } from './print-store.ts'
import { appendBox, layOutReportPages } from './report-pages.ts'

interface Pagination {
  pageCount: number
  error: string
}

/**
 * Links the directive to assertReportHasPages: both reach a root's paginator through this map, and
 * the entry goes when the root is unmounted.
 */
const paginators = new WeakMap<Element, ReturnType<typeof createReportPreviewPaginator>>()

export const reportPreviewDirective: Directive<HTMLElement, ReportTab> = {
  async mounted(root, { value: tab }) {
    // A function rather than a value, so each pass reads the profile as it is then, even if the
    // store has replaced the object.
    const profile = () => reimbursementPrintStore.reportProfiles[tab]
    const paginator = createReportPreviewPaginator(root, profile)
    // Registered before the wait for the settings, so an update, a print or an unmount in the
    // meantime already finds the paginator.
    paginators.set(root, paginator)
    await loadReimbursementPrintSettings()
    await paginator.refresh()
  },
  updated: (root) => paginators.get(root)?.refresh(),
  beforeUnmount(root) {
    paginators.get(root)?.dispose()
    paginators.delete(root)
  },
}

export async function assertReportHasPages(root: Element): Promise<void> {
  const paginator = paginators.get(root)
  if (!paginator) throw new Error('报表预览尚未准备完成')
  // Asks for a fresh pass instead of trusting the last result, because the sheet may have changed
  // since.
  const { pageCount, error } = await paginator.refresh()
  if (error || !pageCount) throw new Error(error || '报表没有可打印的页面')
}

function createReportPreviewPaginator(
  root: HTMLElement,
  liveProfile: () => ReimbursementReportProfile,
) {
  const sheet = sheetOf(root)
  const errorBox = appendBox(root, 'report-error')
  errorBox.role = 'alert'
  const pagesBox = appendBox(root, 'report-pages')

  let result: Pagination = { pageCount: 0, error: '' }
  let signature = ''
  let running: Promise<Pagination> | undefined
  let isScheduled = false
  let isDisposed = false

  function paginate() {
    // A hidden root has no sizes to measure, so the last result stands. The resize observer
    // schedules a new pass once the root is shown.
    if (isDisposed || !root.checkVisibility()) return
    const profile = { ...liveProfile() }
    const next = sheet.innerHTML + JSON.stringify(profile)
    if (next === signature) return
    try {
      show(layOutReportPages(root, sheet, profile), '')
      // Stored only after success. A failure clears it, so the next refresh tries again even with
      // the same sheet and profile.
      signature = next
    } catch (error) {
      show([], messageOf(error))
      signature = ''
    }
  }

  function show(pages: HTMLElement[], error: string) {
    // The pages go beside the sheet, not into it, so they do not trigger the mutation observer. If
    // they resize the root, the extra pass ends at the signature test.
    pagesBox.replaceChildren(...pages)
    errorBox.textContent = error
    root.dataset.pageCount = String(pages.length)
    result = { pageCount: pages.length, error }
  }

  /** A run waits only before it measures, so whoever joins it gets pages of the newest state. */
  async function refresh(): Promise<Pagination> {
    if (isDisposed) return { pageCount: 0, error: '报表预览已关闭' }
    running ??= document.fonts.ready.then(() => {
      // Cleared before measuring, so a refresh asked for from here on starts a new run instead of
      // joining one that has already read the sheet.
      running = undefined
      paginate()
      return result
    })
    return running
  }

  function schedule() {
    // However many changes are observed before the next frame, they lead to one refresh.
    if (isScheduled) return
    isScheduled = true
    requestAnimationFrame(() => {
      isScheduled = false
      void refresh()
    })
  }

  function onFontsLoaded() {
    // A new font alters text widths but not the markup or the profile, so the signature would
    // match and the old page breaks would stay.
    signature = ''
    schedule()
  }

  const changes = new MutationObserver(schedule)
  changes.observe(sheet, { subtree: true, childList: true, characterData: true, attributes: true })
  const sizes = new ResizeObserver(schedule)
  sizes.observe(root)
  document.fonts.addEventListener('loadingdone', onFontsLoaded)

  function dispose() {
    // A frame or font wait already under way cannot be recalled; this flag makes it end without
    // building pages.
    isDisposed = true
    changes.disconnect()
    sizes.disconnect()
    document.fonts.removeEventListener('loadingdone', onFontsLoaded)
    errorBox.remove()
    pagesBox.remove()
  }

  return { refresh, dispose }
}

function sheetOf(root: HTMLElement): Element {
  const sheet = root.querySelector(':scope > .report-source')
  if (!sheet) throw new Error('未找到报账打印模板')
  return sheet
}
