import type { ViewInput, ViewOpening, ViewSize } from '../portal/views.ts'
import { request } from './request.ts'

const policy = {
  module: 'core',
  permission: 'portal.access',
  sensitiveLevel: 'internal',
  isOutsideOperations: true,
  isUnlogged: true,
} as const
/** The page closes its views after the logout. */
const closingPolicy = { ...policy, permission: undefined }

/** How the portal page leads its embedded views. */
export const viewRequests = {
  /** Answers the view's id. Nothing loads before `loadWebview`, so the page misses no event. */
  openWebview: request<(opening: ViewOpening) => number>('integration:webview-open', policy),
  loadWebview: request<(id: number) => void>('integration:webview-load', policy),
  showWebview: request<(id: number, size?: ViewSize) => void>('integration:webview-show', policy),
  nextWebviewPicture: request<(id: number) => string | undefined>(
    'integration:webview-picture',
    policy,
  ),
  sendWebviewInput: request<(id: number, inputs: ViewInput[]) => void>(
    'integration:webview-input',
    policy,
  ),
  answerWebviewDialog: request<(id: number, isAccepted: boolean, text?: string) => void>(
    'integration:webview-answer-dialog',
    policy,
  ),
  runWebviewScript: request<(id: number, script: string) => unknown>(
    'integration:webview-run',
    policy,
  ),
  closeWebview: request<(id: number) => void>('integration:webview-close', closingPolicy),
  closeAllWebviews: request<() => void>('integration:webview-close-all', closingPolicy),
}
