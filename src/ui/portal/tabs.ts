/** The tabs of the portal page and their views. All of it ends with the page, at the logout. */

import { computed, ref, shallowRef } from 'vue'
import {
  defaultExternalSiteUrls,
  type ExternalSite,
  externalSitePartition,
} from '../../shared/app/external-sites.ts'
import { isPlaceholderAddress } from '../../shared/portal/addresses.ts'
import {
  BUSINESS_KEY_SUFFIX,
  budgetKeyPartition,
  portalPartitionForUnitCode,
  unitKeyOf,
} from '../../shared/portal/partitions.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, showToast } from '../kit/index.ts'
import { hasPermission } from '../state/index.ts'
import type { ScriptText } from './script-text.ts'
import { waitFor, withTimeout } from './scripts/common/waiting.ts'

export const BUSINESS_ROLE = '业务操作'
export const LOGIN_ADDRESS = `${salaryApi.portalOrigin}/portal/login`

export interface PortalTab {
  readonly id: string
  title: string
  url: string
  loading: boolean
  partition: string
  /** The business tab, which can't be closed. */
  fixedKey?: boolean
  /** The page's own title does not replace it. */
  keepTitle?: boolean
}

/** A tab's view, from the end of its first load on. */
export interface PortalView {
  readonly webContentsId: number
  /** In the top frame. */
  run<Result>(script: ScriptText<Result>): Promise<Result>
  reload(): Promise<void>
}

export const tabs = ref<PortalTab[]>([])
/** New with every activation, also of the tab that is active already. */
export const activation = shallowRef({ tabId: '' })
export const activeTabId = computed({
  get: () => activation.value.tabId,
  set(tabId) {
    activation.value = { tabId }
  },
})
export const activeTab = computed(() => tabs.value.find(({ id }) => id === activeTabId.value))
/** By tab id. */
export const views = new Map<string, PortalView>()

let unitKey = ''
let tabCount = 0

export function businessPartition(): string {
  return portalPartitionForUnitCode(unitKey, salaryApi.appInstance.portalPartitionPrefix)
}

/** Gives the business tab the partition of the unit in the settings; there it needs a new login. */
export async function refreshUnitKey() {
  try {
    if (hasPermission('payroll.edit'))
      unitKey =
        unitKeyOf((await callInBackground(salaryApi.getUnitSettings)).unitImportCode) || unitKey
  } catch (error) {
    console.warn('读取单位设置失败，继续使用通用 Key 标签', error)
  }
  const tab: PortalTab = {
    id: nextTabId(),
    title: `${BUSINESS_ROLE} ${[unitKey, BUSINESS_KEY_SUFFIX].filter(Boolean).join('-')}`,
    url: LOGIN_ADDRESS,
    loading: true,
    partition: businessPartition(),
    fixedKey: true,
    keepTitle: true,
  }
  if (businessTab()?.partition === tab.partition) return
  tabs.value = [tab, ...tabs.value.filter(({ fixedKey }) => !fixedKey)]
  if (!activeTab.value) activeTabId.value = tab.id
}

export function forgetTabs() {
  tabs.value = []
  unitKey = ''
}

export function openPortalTab(url: string, look: Partial<PortalTab> = {}) {
  const partition = look.partition ?? activeTab.value?.partition ?? businessPartition()
  const tab = { id: nextTabId(), title: '新页签', url, loading: true, ...look, partition }
  tabs.value.push(tab)
  activeTabId.value = tab.id
}

export async function openExternalSiteTab({ key, name }: ExternalSite) {
  const urls = await callInBackground(salaryApi.getExternalSiteUrls).catch((error) => {
    console.warn('读取外部站点网址失败，使用默认网址', error)
    return defaultExternalSiteUrls()
  })
  const partition = externalSitePartition(key)
  const open = tabs.value.find((tab) => tab.partition === partition)
  // The real address may have been set since.
  if (open && isPlaceholderAddress(open.url)) closePortalTab(open.id)
  else if (open) return activatePortalTab(open.id)
  openPortalTab(urls[key], { title: name, partition, keepTitle: true })
}

export function openBudgetKeyTab() {
  const id = nextTabId()
  const partition = budgetKeyPartition(unitKey, id)
  openPortalTab(LOGIN_ADDRESS, { id, title: '预算 Key（临时）', partition, keepTitle: true })
  showToast('info', '已新开独立预算页，请使用预算 Key 登录；关闭该页后，下次打开需要重新登录')
}

export function activatePortalTab(id: string) {
  activeTabId.value = id
}

export function closePortalTab(id: string) {
  const index = tabs.value.findIndex((tab) => tab.id === id && !tab.fixedKey)
  if (index < 0) return
  tabs.value.splice(index, 1)
  if (activeTabId.value === id) activatePortalTab(tabs.value[Math.max(index - 1, 0)].id)
}

/** Brings the business tab to the front; answers nothing when its page does not come in time. */
export async function waitForBusinessView(timeoutMs = 30_000): Promise<PortalView | undefined> {
  if (!businessTab()) await refreshUnitKey()
  activatePortalTab(businessTab()?.id ?? '')
  if (isPlaceholderAddress(LOGIN_ADDRESS)) return undefined
  // What begins in the old page is lost when the new one arrives.
  const loaded = () => (businessTab()?.loading ? undefined : views.get(businessTab()?.id ?? ''))
  return waitFor(loaded, { timeoutMs, everyMs: 250 })
}

/** Whether the view runs a script within that time. */
export async function probeViewReady(view: PortalView, timeoutMs = 60_000): Promise<boolean> {
  const answers = () => withTimeout(view.run('1'), 3000, '页面没有回应').catch(() => undefined)
  return Boolean(await waitFor(answers, { timeoutMs, everyMs: 800 }))
}

function businessTab() {
  return tabs.value.find(({ fixedKey }) => fixedKey)
}

function nextTabId(): string {
  return `tab-${Date.now().toString(36)}-${++tabCount}`
}
