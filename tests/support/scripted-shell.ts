/*
 * Runs the program in tests against a scripted desktop: dialogs take their answers from one shared
 * queue, and visible effects are reported through `onAction`. The program hands in its handlers
 * with `answerRequests` and `answerSafeFiles`, and a test then calls them through `request`,
 * `answerRequest` and `answerSafeFile`. Views, printing, key storage and the instance lock come
 * from the program's own modules, fed with folders under `root` and scripted parts. The members
 * share closure variables, so the user data folder has to be set before the lock is taken, and
 * `relaunch` has to come before `quit`.
 */
import { EventEmitter } from 'node:events'
import { cpSync, existsSync } from 'node:fs'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join, resolve } from 'node:path'
import type { Printer } from '../../src/shared/print/printers.ts'
import { createPrinting } from '../../src/shell/printing/printing.ts'
import type { BrowserPage, PrinterJob } from '../../src/shell/printing/types.ts'
import { createSecureStorage, type KeyStore } from '../../src/shell/secure-storage.ts'
import { type InstanceLock, lockInstance } from '../../src/shell/single-instance.ts'
import type {
  MainWindow,
  MainWindowOptions,
  MessageBox,
  OpenDialog,
  RequestAnswer,
  SaveDialog,
  Shell,
} from '../../src/shell/types.ts'
import { createViews } from '../../src/shell/views/index.ts'
import { emptyPage, scriptedPrinters, TEST_PRINTERS } from './printers.ts'

/**
 * The answer to one dialog or message box: the chosen path or paths, the pressed button's index or
 * text, the chosen printer's name, `null` to cancel.
 */
export type DialogAnswer = string | readonly string[] | number | null

/** What the program did to the outside. */
export type ShellAction =
  | { kind: 'event'; event: string; payload: unknown }
  | { kind: 'opened'; path: string }
  | { kind: 'shown'; dialog: ShownDialog }
  | { kind: 'printed'; job: PrinterJob }
  | { kind: 'answered' }
  | { kind: 'quit'; relaunchArguments?: readonly string[] }

/**
 * The `kind` tag tells a test which dialog appeared. An `error` is only reported and uses up no
 * answer; the other kinds take one from the queue.
 */
export type ShownDialog =
  | { kind: 'error'; title: string; text: string }
  | { kind: 'print'; title: string }
  | ({ kind: 'message' } & MessageBox)
  | ({ kind: 'open' } & OpenDialog)
  | ({ kind: 'save' } & SaveDialog)

export interface ScriptedShellOptions {
  /** The folder that stands for drive D. */
  root: string
  /**
   * Counts as packaged unless this is `false`.
   */
  packaged?: boolean
  /**
   * Only an explicit `false` takes the storage away; left out, the key is kept in a file under
   * `root`.
   */
  secureStorage?: boolean
  executablePath?: string
  args?: readonly string[]
  /** Answers in order; once they are used up every dialog is cancelled. */
  dialogs?: readonly DialogAnswer[]
  /** The HTML that embedded views get for these addresses, in place of the network's. */
  outsidePages?: Record<string, string>
  /**
   * An empty list stays empty; only leaving this out brings in the test printers.
   */
  printers?: readonly Printer[]
  /** The page of the real window, for printing. */
  mainPage?: BrowserPage
  /** Stands in for PowerShell; without it the system has none. */
  startPowerShell?: Shell['startPowerShell']
  /**
   * Called synchronously, so a listener that gets `shown` can still queue the answer to that very
   * dialog.
   */
  onAction?: (action: ShellAction) => void
  /** Shows a real window instead of the scripted one. */
  openMainWindow?: (options: MainWindowOptions) => Promise<MainWindow>
}

export interface ScriptedShell extends Shell {
  /** Sends a request as the main page would. */
  request(channel: string, ...values: unknown[]): Promise<unknown>
  /**
   * Unlike `request`, this leaves the sender to the caller, so a test can pose as another page or
   * a subframe.
   */
  answerRequest: RequestAnswer
  answerSafeFile(request: Request): Promise<Response>
  emit(event: string): void
  /**
   * Adds to the end of the queue; answers not yet used still come first.
   */
  queueDialogs(answers: readonly DialogAnswer[]): void
}

const projectFolder = resolve(import.meta.dirname, '../..')
/**
 * Both the identity of the scripted window and the sender of requests made before any window is
 * open.
 */
const scriptedPage = { pageId: 1, pageAddress: 'https://app.qinghe.invalid/' }

/** The program's surroundings for tests: nothing of the machine is touched outside `root`. */
export function createScriptedShell(options: ScriptedShellOptions): ScriptedShell {
  const { root, onAction = () => {} } = options
  // A copy, since answers are shifted off and pushed on while the caller's list must stay as it
  // was.
  const answers = [...(options.dialogs ?? [])]
  const events = new EventEmitter()
  // Changes with `useUserDataFolder`; whatever needs the folder must read this variable late
  // instead of keeping its value.
  let userData = join(root, 'default-user-data')
  let lock: InstanceLock | undefined
  let relaunchArguments: readonly string[] | undefined
  let mainWindow: MainWindow | undefined
  let clipboard = ''
  // Until the program has registered its handler, a request is rejected instead of waiting for
  // ever.
  let answerRequest: RequestAnswer = async () => {
    throw new Error('程序还没有准备好回答请求')
  }
  let answerSafeFile = async (_request: Request) => new Response(undefined, { status: 404 })

  // Reports the dialog first and looks at the queue afterwards. `answered` follows only if an
  // answer was really taken, so a queued `null` is reported as answered, while an exhausted queue
  // cancels without that action.
  function nextAnswer(dialog: ShownDialog) {
    onAction({ kind: 'shown', dialog })
    if (!answers.length) return null
    onAction({ kind: 'answered' })
    return answers.shift() as DialogAnswer
  }

  function openScriptedWindow(): MainWindow {
    return {
      ...scriptedPage,
      isDestroyed: false,
      // Focusing changes nothing in the scripted window; it turns up among the actions as an event
      // without payload.
      focus: () => onAction({ kind: 'event', event: 'window:focused', payload: undefined }),
      send: (event, payload) => onAction({ kind: 'event', event, payload }),
    }
  }

  // Given to the views as well as to the shell, so that both draw on the same queue of answers.
  const showOpenDialog = async (dialog: OpenDialog) =>
    chosenPaths(nextAnswer({ kind: 'open', ...dialog }))
  const secureStorage =
    options.secureStorage === false
      ? noSecureStorage
      : createSecureStorage(keyFile(join(root, 'key-store')))

  return {
    // The views are real: their browser starts when a test first needs it.
    ...createViews({
      // A function, so that the views see the folder that is current when they ask, not the
      // default one.
      profilesFolder: () => join(userData, 'partitions'),
      secureStorage,
      showOpenDialog,
      // Answers the listed addresses inside the browser context, before a request for them reaches
      // the network. Other addresses get no route here.
      async prepareContext(context) {
        for (const [address, body] of Object.entries(options.outsidePages ?? {}))
          await context.route(address, (route) =>
            route.fulfill({ contentType: 'text/html; charset=utf-8', body }),
          )
      },
    }),
    isPackaged: options.packaged ?? true,
    programName: '青禾工资报账系统',
    programVersion: '1.0.0',
    executablePath: options.executablePath ?? join(root, 'program', 'node'),
    startArguments: options.args ?? [],
    folders: {
      businessDrive: root,
      desktop: join(root, 'desktop'),
      downloads: join(root, 'downloads'),
      resources: shippedData(root),
      working: projectFolder,
      // A getter, because a plain property would keep the default folder after
      // `useUserDataFolder`.
      get userData() {
        return userData
      },
    },

    useUserDataFolder(folder) {
      userData = folder
    },
    // Locks the user data folder of this moment. The lock is kept for `quit` to release; without
    // one the answer is `false`.
    async obtainSingleInstance() {
      lock = await lockInstance(userData, () => events.emit('second-instance'))
      return lock !== undefined
    },
    on(event, listener) {
      events.on(event, listener)
    },
    // The order matters: listeners of `before-quit` run while the lock is still held, and it is
    // released before `quit` is reported, so a test may start the next instance on that action.
    // Listeners run synchronously; a promise they return is not awaited.
    quit() {
      events.emit('before-quit')
      lock?.release()
      onAction({ kind: 'quit', relaunchArguments })
    },
    quitAfterExcel: (work) => work(),
    // Only remembers the arguments. They reach the test with the `quit` action, where they are
    // undefined if no relaunch was asked for.
    relaunch(startArguments) {
      relaunchArguments = startArguments
    },

    async openMainWindow(windowOptions) {
      mainWindow = await (options.openMainWindow ?? openScriptedWindow)(windowOptions)
      return mainWindow
    },
    answerRequests(answer) {
      answerRequest = answer
    },
    answerSafeFiles(answer) {
      answerSafeFile = answer
    },
    emit: (event) => events.emit(event),
    // Looks the handler up at each call, so one that is registered after the shell was created is
    // still reached.
    answerRequest: (...request) => answerRequest(...request),
    answerSafeFile: (request) => answerSafeFile(request),
    // Poses as the main frame of the open window, or of the scripted page as long as there is
    // none.
    request(channel, ...values) {
      const { pageId, pageAddress } = mainWindow ?? scriptedPage
      const sender = { pageId, isMainFrame: true, frameAddress: pageAddress }
      return answerRequest(sender, channel, values)
    },

    queueDialogs(further) {
      answers.push(...further)
    },
    async showErrorBox(title, text) {
      onAction({ kind: 'shown', dialog: { kind: 'error', title, text } })
    },
    async showMessageBox(box) {
      return pressedButton(box, nextAnswer({ kind: 'message', ...box }))
    },
    showDuring: (_title, _message, work) => work(),
    showOpenDialog,
    // A cancelled dialog gives an empty list, and so `undefined` as the path.
    async showSaveDialog(dialog) {
      return chosenPaths(nextAnswer({ kind: 'save', ...dialog }))[0]
    },

    // A missing file yields a message and no `opened` action. Web addresses skip the check for
    // existence.
    async openPath(path) {
      if (!/^https?:/.test(path) && !existsSync(path)) return `找不到“${path}”`
      onAction({ kind: 'opened', path })
      return ''
    },
    startPowerShell: options.startPowerShell,
    async readShortcut(file) {
      return JSON.parse(await readFile(file, 'utf8'))
    },
    // Plain JSON in place of the system's format, which `readShortcut` parses back.
    async writeShortcut(file, shortcut) {
      await writeFile(file, JSON.stringify(shortcut))
    },
    secureStorage,
    printing: createPrinting(
      scriptedPrinters(
        options.printers ?? TEST_PRINTERS,
        () => chosenPaths(nextAnswer({ kind: 'print', title: '打印' }))[0],
        (job) => onAction({ kind: 'printed', job }),
      ),
      () => options.mainPage ?? emptyPage,
    ),
    clipboard: {
      readText: async () => clipboard,
      async writeText(text) {
        clipboard = text
      },
    },
  }
}

/** Like the project's own, but with worksheet definitions that the program may rewrite. */
function shippedData(root: string): string {
  // Copied once for each root. A later shell with the same root finds the folder and keeps what
  // the program has changed in it.
  const folder = join(root, 'shipped')
  if (existsSync(folder)) return folder
  try {
    for (const name of ['docs/data', 'installer', 'resources'])
      cpSync(join(projectFolder, name), join(folder, name), { recursive: true })
  } catch {
    return projectFolder // The drive can't be written, which the program itself has to find out.
  }
  return folder
}

/**
 * Turns an answer into a button's index. With the buttons 取消 and 确定, the answer “确定” gives 1, as
 * does the number 1. Cancelling gives `cancelButton`, or 0 if there is just one button; a box with
 * a real choice throws, so that a forgotten answer shows up in the test.
 */
function pressedButton(box: MessageBox, answer: DialogAnswer) {
  if (answer === null) {
    const closed = box.cancelButton ?? (box.buttons.length === 1 ? 0 : undefined)
    if (closed === undefined) throw new Error(`No answer is scripted for the box “${box.message}”`)
    return closed
  }
  // An unknown text gives -1, which names no button and so ends in the error below, like a number
  // out of range.
  const index = typeof answer === 'number' ? answer : box.buttons.indexOf(String(answer))
  if (box.buttons[index] === undefined)
    throw new Error(`The box “${box.message}” has no button ${answer}, only ${box.buttons}`)
  return index
}

/**
 * Brings an answer into one form: `null` becomes an empty list, a single path a list of one, and a
 * list is copied.
 */
function chosenPaths(answer: DialogAnswer): string[] {
  if (answer === null) return []
  return typeof answer === 'object' ? [...answer] : [String(answer)]
}

/**
 * Without a file the key reads as `undefined`. Writing creates the folder first, as the root may
 * still be empty.
 */
function keyFile(file: string): KeyStore {
  return {
    read: async () => (existsSync(file) ? readFile(file, 'utf8') : undefined),
    async write(key) {
      await mkdir(dirname(file), { recursive: true })
      await writeFile(file, key)
    },
  }
}

/**
 * Encrypting and decrypting reject, so code that skips `isAvailable` fails visibly.
 */
const noSecureStorage = {
  isAvailable: async () => false,
  encrypt: () => Promise.reject(new Error('系统的密钥存储不可用')),
  decrypt: () => Promise.reject(new Error('系统的密钥存储不可用')),
}
