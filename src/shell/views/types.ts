import type { ViewEvent, ViewInput, ViewOpening, ViewSize } from '../../shared/portal/views.ts'

/** Outside sites, each a page in an unseen browser, whose picture the main page paints. */
export interface EmbeddedViews {
  open(options: ViewOptions): Promise<EmbeddedView>
  /** Ends every view and its browser. */
  closeAll(): Promise<void>
}

export interface ViewOptions extends ViewOpening {
  /** Asked before each navigation of the top page, and again at each redirect. */
  allowsAddress(address: string): Promise<boolean>
  onEvent(event: ViewEvent): void
  /** The window itself is refused. */
  onWindowRequest(address: string): void
  onDownload(download: ViewDownload): void
}

export interface EmbeddedView {
  readonly partition: string
  /** Of the top page; empty while no page is loaded. */
  readonly address: string
  readonly title: string
  /** Loads the first address, and later the current one again. */
  load(): Promise<void>
  /** Without a size the view is hidden: it works on as it is, but draws no pictures. */
  show(size?: ViewSize): Promise<void>
  /** A JPEG as Base64 once the view looks different; nothing when it stays as it is for long. */
  nextPicture(): Promise<string | undefined>
  sendInput(inputs: readonly ViewInput[]): Promise<void>
  answerDialog(isAccepted: boolean, text?: string): Promise<void>
  /** Runs a script in the top frame, not as a user's gesture, and awaits its value. */
  run(script: string): Promise<unknown>
  /** The top frame and every frame below it. */
  frames(): Promise<ViewFrame[]>
  /** A PNG of what it shows; nothing when it does not draw. */
  screenshot(): Promise<Buffer | undefined>
  /** Both answer the function that removes this one listener. */
  watch(listener: (activity: ViewActivity) => void): () => void
  /** The requests of its whole partition. */
  watchTraffic(listener: (traffic: PartitionTraffic) => void): () => void
  close(): Promise<void>
}

export type ViewActivity =
  | { kind: 'input'; input: ViewInput }
  | { kind: 'title'; title: string }
  | { kind: 'ready' | 'destroyed' }
  | {
      kind:
        | 'navigation-start'
        | 'navigation'
        | 'navigation-in-page'
        | 'frame-navigation'
        | 'frame-load'
      navigationUrl?: string
      isMainFrame?: boolean
      frameRoutingId?: number
      httpResponseCode?: number
      httpStatusText?: string
    }

export interface PartitionTraffic {
  kind: 'request' | 'response' | 'error'
  requestId: number
  method: string
  url: string
  /** `mainFrame`, `subFrame`, `xhr` (also for a fetch), `image` and so on. */
  resourceType: string
  body?: string
  status?: number
  fromCache?: boolean
  error?: string
}

export interface ViewFrame {
  readonly address: string
  /** Absent for the top frame. */
  readonly parent?: ViewFrame
  run(script: string): Promise<unknown>
}

export interface ViewDownload {
  readonly name: string
  readonly address: string
  readonly ended: Promise<'completed' | 'cancelled' | 'interrupted'>
  /** Waits for the end and writes the whole file. */
  saveAs(file: string): Promise<void>
  /** Stops it and removes the browser's own copy. */
  discard(): Promise<void>
}

export interface PartitionRequest {
  url: string
  method?: string
  headers?: Record<string, string>
  body?: string
  timeoutMs: number
}

export interface PartitionAnswer {
  status: number
  text: string
}
