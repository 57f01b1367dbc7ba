import type { AppInstance } from '../shared/app/instance.ts'
import type {
  InvoiceFileDetectedEvent,
  InvoiceQueueItemResult,
  InvoiceQueueProgress,
} from '../shared/invoices/intake.ts'
import type { WebviewDownloadDoneEvent } from '../shared/portal/downloads.ts'
import type { ViewEvent, WebviewOpenTabEvent } from '../shared/portal/views.ts'
import {
  type GroupedApiMethods,
  groupedRequests,
  type RequestDefinition,
  requests,
  type SalaryApiMethods,
} from '../shared/requests/index.ts'

/** How the pages reach the core. */
export interface CoreLink {
  request(channel: string, values: unknown[]): Promise<unknown>
  /** Answers the function that ends this subscription. */
  subscribe(event: string, callback: (payload: unknown) => void): () => void
}

// biome-ignore lint/suspicious/noExplicitAny: the payload's type comes with the area that sends it
type Callback = (payload: any) => void

export interface SalaryApi extends SalaryApiMethods {
  readonly appInstance: AppInstance
  /** Checks a typed diagnostics code; absent when the installation has none. */
  readonly diagnosticsCodeHash?: string
  readonly portalOrigin: string
  /** What the capture cloud gives a scan account that is saved without a password. */
  readonly scanDefaultPassword?: string
  onAutoSyncResult(callback: Callback): () => void
  onWebviewEvent(callback: (event: ViewEvent & { webContentsId: number }) => void): () => void
  onWebviewDownloadDone(callback: (event: WebviewDownloadDoneEvent) => void): () => void
  onWebviewOpenTabRequest(callback: (event: WebviewOpenTabEvent) => void): () => void
}

interface InvoiceEvents {
  onFileDetected(callback: (event: InvoiceFileDetectedEvent) => void): void
  onProcessProgress(callback: (progress: InvoiceQueueProgress) => void): void
  onProcessItemDone(callback: (result: InvoiceQueueItemResult) => void): void
  /** These end every subscription of their event. */
  offFileDetected(): void
  offProcessProgress(): void
  offProcessItemDone(): void
}

export type ReimbursementApi = Omit<GroupedApiMethods, 'invoice'> & {
  invoice: GroupedApiMethods['invoice'] & InvoiceEvents
}

export function createBridge(
  link: CoreLink,
  startArguments: readonly string[],
): { salaryApi: SalaryApi; api: ReimbursementApi } {
  const instance = argumentValue(startArguments, 'instance-summary')
  if (!instance) throw new Error('缺少安装实例信息')

  const on = (event: string) => (callback: Callback) => link.subscribe(event, callback)
  const salaryApi = {
    ...methods(link, requests),
    appInstance: JSON.parse(instance),
    diagnosticsCodeHash: argumentValue(startArguments, 'diagnostics-code'),
    portalOrigin: argumentValue(startArguments, 'portal-origin'),
    scanDefaultPassword: argumentValue(startArguments, 'scan-default-password'),
    onAutoSyncResult: on('unified-sync:auto-result'),
    onWebviewEvent: on('integration:webview-event'),
    onWebviewDownloadDone: on('integration:webview-download-done'),
    onWebviewOpenTabRequest: on('integration:webview-open-tab'),
  } as unknown as SalaryApi

  const groups = Object.entries(groupedRequests).map(([name, group]) => [
    name,
    methods(link, group),
  ])
  const api = Object.fromEntries(groups) as ReimbursementApi
  Object.assign(api.invoice, invoiceEvents(link))
  return { salaryApi, api }
}

function methods(link: CoreLink, definitions: Record<string, RequestDefinition>) {
  return Object.fromEntries(
    Object.entries(definitions).map(([name, { channel, toArguments }]) => [
      name,
      (...values: unknown[]) => link.request(channel, toArguments?.(...values) ?? values),
    ]),
  )
}

function invoiceEvents(link: CoreLink): InvoiceEvents {
  const fileDetected = subscribers(link, 'invoice:fileDetected')
  const processProgress = subscribers(link, 'invoice:processProgress')
  const processItemDone = subscribers(link, 'invoice:processItemDone')
  return {
    onFileDetected: fileDetected.add,
    onProcessProgress: processProgress.add,
    onProcessItemDone: processItemDone.add,
    offFileDetected: fileDetected.removeAll,
    offProcessProgress: processProgress.removeAll,
    offProcessItemDone: processItemDone.removeAll,
  }
}

function subscribers(link: CoreLink, event: string) {
  const removals: (() => void)[] = []
  return {
    add(callback: Callback) {
      removals.push(link.subscribe(event, callback))
    },
    removeAll() {
      for (const remove of removals.splice(0)) remove()
    },
  }
}

function argumentValue(startArguments: readonly string[], name: string) {
  const prefix = `--payroll-${name}=`
  const found = startArguments.find((argument) => argument.startsWith(prefix))
  return found && decodeURIComponent(found.slice(prefix.length))
}
