import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AppInstance } from '../../src/shared/app/instance.ts'
import type { AuthSession } from '../../src/shared/app/session.ts'
import type { Printer } from '../../src/shared/print/printers.ts'
import type { BrowserPage, PrinterJob } from '../../src/shell/printing/types.ts'
import type { MainWindow, MainWindowOptions } from '../../src/shell/types.ts'
import type { Peer } from './peer.ts'
import { defaultPassword, RunningCore } from './running-core.ts'
import type { School } from './school.ts'
import type { DialogAnswer, ShellAction, ShownDialog } from './scripted-shell.ts'

export interface TestCoreOptions {
  /** The folder that stands for drive D; a fresh one unless given. */
  root?: string
  /** Decides which of the two installations runs. */
  executablePath?: string
  /** Local time, such as `2025-03-10T09:00:00`. */
  now?: string
  /** Of the built-in users. */
  password?: string
  env?: Record<string, string>
  args?: readonly string[]
  /** Answers to dialogs and message boxes, in order; further ones are cancelled. */
  dialogs?: readonly DialogAnswer[]
  /** `TEST_PRINTERS` unless given. */
  printers?: readonly Printer[]
  packaged?: boolean
  secureStorage?: boolean
  /** The HTML that embedded views get for these addresses, in place of the network's. */
  outsidePages?: Record<string, string>
}

export interface TestCore {
  readonly root: string
  readonly instance: AppInstance
  /** Sends a request as the main page would; fails with the handler's message. */
  // biome-ignore lint/suspicious/noExplicitAny: a test knows what its channel answers
  request(channel: string, ...values: unknown[]): Promise<any>
  login(username?: string): Promise<AuthSession>
  logout(): Promise<AuthSession>
  /** Runs one statement in the core's own connection. */
  // biome-ignore lint/suspicious/noExplicitAny: a test knows what its statement selects
  sql(text: string, ...parameters: unknown[]): Promise<any[]>
  /** Puts the invented school into the database: the sample month, unless another is given. */
  storeSchool(school?: School): Promise<School>
  /** What the core sent to the pages. */
  readonly events: readonly { event: string; payload: unknown }[]
  /** The paths the core opened with the system. */
  readonly opened: readonly string[]
  /** What went to the printers; `readPdfPages` reads a job's PDF. */
  readonly printed: readonly PrinterJob[]
  /** Every box and dialog the program showed. */
  readonly shown: readonly ShownDialog[]
  queueDialogs(...answers: DialogAnswer[]): Promise<void>
  /** Today's log text. */
  log(): Promise<string>
  setNow(text: string): Promise<void>
  /** The most that the core's process has held since its start. */
  peakMemoryBytes(): Promise<number>
  /** Starts the program again on the same drive; options not given stay as they were. */
  restart(options?: TestCoreOptions): Promise<void>
  /** Ends the process at once, as a power cut would; `restart` starts it again. */
  kill(): Promise<void>
  stop(): Promise<void>
  [Symbol.asyncDispose](): Promise<void>
}

export interface TestWindow extends MainWindow {
  readonly page?: BrowserPage
  close(): Promise<void>
}

/**
 * Starts the real core in a process of its own, on a fresh business drive:
 * `await using core = await startTestCore()`, or `stop()` it in an `after` hook.
 */
export function startTestCore(options: TestCoreOptions = {}): Promise<TestCore> {
  return driveCore(options)
}

/** `openWindow` shows the program's main window; without it a scripted one stands in. */
export async function driveCore(
  options: TestCoreOptions,
  openWindow?: (options: MainWindowOptions, core: Peer, root: string) => Promise<TestWindow>,
): Promise<TestCore> {
  const root = options.root ?? freshRoot()
  const events: { event: string; payload: unknown }[] = []
  const opened: string[] = []
  const printed: PrinterJob[] = []
  const shown: ShownDialog[] = []
  let current = options
  let latest: RunningCore | undefined
  let running = launch()

  async function launch(): Promise<RunningCore> {
    let next: Promise<RunningCore> | undefined
    let window: TestWindow | undefined
    const shownBefore = shown.length
    const core = new RunningCore(
      { ...current, root, hasWindow: openWindow !== undefined },
      {
        act(action: ShellAction) {
          if (action.kind === 'event') {
            events.push({ event: action.event, payload: action.payload })
            window?.send(action.event, action.payload)
          }
          if (action.kind === 'opened') opened.push(action.path)
          if (action.kind === 'printed') printed.push(action.job)
          if (action.kind === 'shown') shown.push(action.dialog)
          if (action.kind === 'answered')
            current = { ...current, dialogs: current.dialogs?.slice(1) }
          if (action.kind === 'quit' && action.relaunchArguments) {
            current = { ...current, args: action.relaunchArguments }
            running = next = core.ended.then(launch)
            next.catch(() => {})
          }
        },
        evaluateInWindow: (script: string) => window?.page?.evaluate(script),
        renderWindow: (options: Parameters<BrowserPage['pdf']>[0]) => window?.page?.pdf(options),
        async openWindow(options: MainWindowOptions) {
          window = await openWindow?.(options, core.peer, root)
          return { pageId: window?.pageId, pageAddress: window?.pageAddress }
        },
      },
    )
    core.ended = core.ended.then(() => window?.close())
    try {
      await core.started
      latest = core
      return core
    } catch (error) {
      if (next) return next
      const boxes = shown.slice(shownBefore).map(textOf)
      throw new Error([...boxes, (error as Error).message].join('\n'))
    }
  }

  const call = async (name: string, ...values: unknown[]) =>
    (await running).peer.call(name, ...values)
  const request = (channel: string, ...values: unknown[]) => call('request', channel, ...values)

  async function end(how: 'stop' | 'kill') {
    const core = await running.catch(() => undefined)
    core?.[how]()
    await core?.ended
  }

  await running
  return {
    root,
    get instance() {
      return (latest as RunningCore).instance
    },
    events,
    opened,
    printed,
    shown,
    request,
    login: (username = 'admin') =>
      request('auth:login', {
        username,
        password: current.password ?? defaultPassword,
        remember: false,
      }),
    logout: () => request('auth:logout'),
    sql: (text, ...parameters) => call('sql', text, parameters),
    storeSchool: (school) => call('storeSchool', school),
    async queueDialogs(...answers) {
      current = { ...current, dialogs: [...(current.dialogs ?? []), ...answers] }
      await call('queueDialogs', answers)
    },
    log: () => call('log'),
    peakMemoryBytes: () => call('peakMemoryBytes'),
    async setNow(text) {
      current = { ...current, now: text }
      await call('setNow', text)
    },
    async restart(changes) {
      await end('stop')
      current = { ...current, ...changes }
      running = launch()
      await running
    },
    kill: () => end('kill'),
    stop: () => end('stop'),
    [Symbol.asyncDispose]: () => end('stop'),
  }
}

function textOf(dialog: ShownDialog) {
  const text = 'text' in dialog ? dialog.text : 'message' in dialog ? dialog.message : ''
  return `${dialog.title}\n${text}`
}

function freshRoot() {
  const root = mkdtempSync(join(tmpdir(), 'payroll-test-'))
  process.on('exit', () => rmSync(root, { recursive: true, force: true, maxRetries: 5 }))
  return root
}

/** Lets other tools drive a core: one JSON line in, one out. */
async function serveLines() {
  const cores: Promise<TestCore>[] = []

  async function serve(line: string) {
    let id: unknown = null
    try {
      const { call, args = [], ...request } = JSON.parse(line)
      id = request.id
      if (call === 'start') cores.push(startTestCore(...(args as [TestCoreOptions?])))
      const core = await cores.at(-1)
      if (!core) throw new Error('No core is running: call "start" first')
      if (call !== 'start' && !Object.hasOwn(core, call)) throw new Error(`Unknown call: ${call}`)
      const member = core[call as keyof TestCore] as unknown
      const value = typeof member === 'function' ? await member(...args) : member
      print({ id, ok: true, value: value ?? null })
    } catch (error) {
      print({ id, ok: false, error: (error as Error).message })
    }
  }

  // Lines may overlap, as a page's requests do; but a login, say, counts for every line after it.
  const turn = /"call":\s*"(start|login|logout|restart|stop)"|"auth:log(in|out)"/
  const answers: Promise<void>[] = []
  let lastTurn = Promise.resolve()
  for await (const line of linesOf(process.stdin)) {
    const isTurn = turn.test(line)
    const answer = (isTurn ? Promise.all(answers) : lastTurn).then(() => serve(line))
    if (isTurn) lastTurn = answer
    answers.push(answer)
  }
  await Promise.all(answers)
  for (const core of await Promise.allSettled(cores))
    if (core.status === 'fulfilled') await core.value.stop()
}

/** Only a line feed ends a line; for `node:readline` U+2028 does too, which JSON may hold as it is. */
async function* linesOf(input: NodeJS.ReadStream) {
  let rest = ''
  for await (const chunk of input.setEncoding('utf8')) {
    const lines = `${rest}${chunk}`.split('\n')
    rest = lines.pop() ?? ''
    yield* lines
  }
  if (rest) yield rest
}

function print(answer: object) {
  const line = JSON.stringify(answer)
    .replaceAll('\u2028', '\\u2028')
    .replaceAll('\u2029', '\\u2029')
  process.stdout.write(`${line}\n`)
}

if (import.meta.main) await serveLines()
