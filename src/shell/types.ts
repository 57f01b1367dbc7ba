import type { Printing } from './printing/types.ts'
import type { EmbeddedViews, PartitionAnswer, PartitionRequest } from './views/types.ts'

/**
 * Everything the rest of the program knows of browser and operating system. `index.ts` binds it to
 * the real ones; tests start the same core with a scripted one.
 */
export interface Shell {
  /** True for the build a user runs, false for a developer's isolated run. */
  readonly isPackaged: boolean
  readonly programName: string
  readonly programVersion: string
  readonly executablePath: string
  /** What was given after the program's own command, by the user or by a relaunch. */
  readonly startArguments: readonly string[]
  readonly folders: ShellFolders

  /** From now on the user-data folder; also keys the single-instance lock. */
  useUserDataFolder(folder: string): void
  /** False when the same instance already runs; that one then hears `second-instance`. */
  obtainSingleInstance(): Promise<boolean>
  on(event: 'second-instance' | 'all-windows-closed' | 'before-quit', listener: () => void): void
  /** Ends the program together with every process it started. */
  quit(): void
  /** Lets `quit` wait for work with Excel, which would stay behind unseen and hold its file. */
  quitAfterExcel<Result>(work: () => Promise<Result>): Promise<Result>
  /** Starts the program again with these arguments once this one has quit. */
  relaunch(startArguments: readonly string[]): void

  openMainWindow(options: MainWindowOptions): Promise<MainWindow>
  /** Answers every request of every page; the sender says which page and frame asked. */
  answerRequests(answer: RequestAnswer): void
  /** Answers the pages' `safe-file:` addresses. */
  answerSafeFiles(answer: (request: Request) => Promise<Response>): void

  readonly views: EmbeddedViews
  /** Sends an HTTP request with the cookies of a `persist:` partition's views. */
  requestInPartition(partition: string, request: PartitionRequest): Promise<PartitionAnswer>

  /** The boxes and dialogs also work before any window exists. */
  showErrorBox(title: string, text: string): Promise<void>
  /** Answers the index of the pressed button. */
  showMessageBox(box: MessageBox): Promise<number>
  /** Shows a box without buttons for as long as `work` runs. */
  showDuring<Result>(title: string, message: string, work: () => Promise<Result>): Promise<Result>
  /** Answers the chosen paths, none when cancelled. */
  showOpenDialog(dialog: OpenDialog): Promise<string[]>
  showSaveDialog(dialog: SaveDialog): Promise<string | undefined>

  /** Opens a file, folder or web address with the system; answers the system's error text, empty on success. */
  openPath(path: string): Promise<string>
  readShortcut(file: string): Promise<Shortcut>
  writeShortcut(file: string, shortcut: Shortcut): Promise<void>
  readonly printing: Printing
  /** Waits for its end; fails when it can't be started. A system without PowerShell lacks this. */
  startPowerShell?(args: readonly string[]): Promise<EndedProcess>
  readonly secureStorage: SecureStorage
  readonly clipboard: Clipboard
}

export interface ShellFolders {
  /** The drive that holds the business folders: `D:\` on Windows, a folder elsewhere. */
  readonly businessDrive: string
  readonly desktop: string
  readonly downloads: string
  /** Where the data shipped with the program lies. */
  readonly resources: string
  readonly working: string
  /** As set by `useUserDataFolder`, before that a default outside the business folders. */
  readonly userData: string
}

export interface MainWindowOptions {
  /** A development server's page; the built pages unless given. */
  address?: string
  title: string
  /** False keeps `title` whatever the page calls itself. */
  followsPageTitle: boolean
  width: number
  height: number
  minWidth: number
  minHeight: number
  isMaximized: boolean
  icon: string
  /** Handed to the pages' bridge before it loads. */
  bridgeArguments: readonly string[]
  /** Repeats the page's warnings and errors on this process's console. */
  reportsPageErrors?: boolean
  /** Further command-line switches for the browser. */
  browserSwitches?: readonly string[]
  refusesDownloads?: boolean
  /** Lets a page's network request through; without it only the program's own pages load. */
  allowsRequest?: (address: string) => boolean
}

export interface MainWindow {
  /** Names the window's page among all senders of requests. */
  readonly pageId: number
  /** The address that the main page shows. */
  readonly pageAddress: string
  readonly isDestroyed: boolean
  /** Restores the window when it is minimised and brings it to the front. */
  focus(): void
  send(event: string, payload: unknown): void
}

export interface RequestSender {
  readonly pageId: number
  readonly isMainFrame: boolean
  readonly frameAddress: string
}

export type RequestAnswer = (
  sender: RequestSender,
  channel: string,
  values: unknown[],
) => Promise<unknown>

export interface MessageBox {
  type: 'info' | 'warning' | 'error' | 'question'
  title: string
  message: string
  detail?: string
  buttons: readonly string[]
  defaultButton?: number
  /** What closing the box answers. */
  cancelButton?: number
  /** Also writes the texts to the terminal, where they stay after the box is closed. */
  isPrinted?: boolean
}

export interface FileFilter {
  name: string
  /** Without the dot; `*` for every file. */
  extensions: readonly string[]
}

export interface OpenDialog {
  title: string
  filters?: readonly FileFilter[]
  defaultPath?: string
  chooses?: 'file' | 'files' | 'folder'
  /** The words on the confirming button, where the system's dialog lets them be chosen. */
  confirmText?: string
}

export interface SaveDialog {
  title: string
  filters?: readonly FileFilter[]
  defaultPath?: string
}

export interface EndedProcess {
  exitCode: number
  output: string
  errorOutput: string
}

export interface Shortcut {
  target: string
  workingFolder?: string
  description?: string
}

/** Encrypts for the current user of this machine only. */
export interface SecureStorage {
  isAvailable(): Promise<boolean>
  encrypt(text: string): Promise<Buffer>
  decrypt(encrypted: Buffer): Promise<string>
}

export interface Clipboard {
  readText(): Promise<string>
  writeText(text: string): Promise<void>
}
