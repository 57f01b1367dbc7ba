import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { AppInstance } from '../../src/shared/instance.ts'
import type { AuthSession } from '../../src/shared/session.ts'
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
  packaged?: boolean
  secureStorage?: boolean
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
  /** What the core sent to the pages. */
  readonly events: readonly { event: string; payload: unknown }[]
  /** The paths the core opened with the system. */
  readonly opened: readonly string[]
  /** Every box and dialog the program showed. */
  readonly shown: readonly ShownDialog[]
  queueDialogs(...answers: DialogAnswer[]): Promise<void>
  /** Today's log text. */
  log(): Promise<string>
  setNow(text: string): Promise<void>
  /** Starts the program again on the same drive; options not given stay as they were. */
  restart(options?: TestCoreOptions): Promise<void>
  stop(): Promise<void>
}

/** What the core's process reads at its start. */
export type CoreSettings = TestCoreOptions & { root: string }
export interface CoreCall {
  id: number
  name: string
  values: unknown[]
}
export type CoreMessage =
  | ShellAction
  | { kind: 'ready'; instance: AppInstance }
  | { kind: 'answer'; id: number; value?: unknown; error?: string }

const defaultPassword = '246810'

/** Starts the real core in a process of its own, on a fresh business drive. */
export async function startTestCore(options: TestCoreOptions = {}): Promise<TestCore> {
  const root = options.root ?? freshRoot()
  const events: { event: string; payload: unknown }[] = []
  const opened: string[] = []
  const shown: ShownDialog[] = []
  let current = options
  let latest: CoreProcess | undefined
  let running = launch()

  async function launch(): Promise<CoreProcess> {
    let next: Promise<CoreProcess> | undefined
    const core = new CoreProcess({ ...current, root }, (action) => {
      if (action.kind === 'event') events.push({ event: action.event, payload: action.payload })
      if (action.kind === 'opened') opened.push(action.path)
      if (action.kind === 'shown') shown.push(action.dialog)
      if (action.kind === 'answered') current = { ...current, dialogs: current.dialogs?.slice(1) }
      if (action.kind === 'quit' && action.relaunchArguments) {
        current = { ...current, args: action.relaunchArguments }
        running = next = core.ended.then(launch)
        next.catch(() => {})
      }
    })
    try {
      await core.started
      latest = core
      return core
    } catch (error) {
      if (next) return next
      throw error
    }
  }

  const call = async (name: string, ...values: unknown[]) => (await running).call(name, values)
  const request = (channel: string, ...values: unknown[]) => call('request', channel, ...values)

  async function stop() {
    const core = await running.catch(() => undefined)
    core?.stop()
    await core?.ended
  }

  await running
  return {
    root,
    get instance() {
      return (latest as CoreProcess).instance
    },
    events,
    opened,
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
    async queueDialogs(...answers) {
      current = { ...current, dialogs: [...(current.dialogs ?? []), ...answers] }
      await call('queueDialogs', answers)
    },
    log: () => call('log'),
    async setNow(text) {
      current = { ...current, now: text }
      await call('setNow', text)
    },
    async restart(changes) {
      await stop()
      current = { ...current, ...changes }
      running = launch()
      await running
    },
    stop,
  }
}

/** One run of the core, from its start to the end of its process. */
class CoreProcess {
  instance!: AppInstance
  readonly started: Promise<void>
  readonly ended: Promise<void>
  readonly #process: ChildProcess
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0
  #output = ''

  constructor(settings: CoreSettings, onAction: (action: ShellAction) => void) {
    const { env, password = defaultPassword, ...rest } = settings
    const shown: string[] = []
    const started = Promise.withResolvers<void>()
    this.started = started.promise
    this.#process = fork(join(import.meta.dirname, 'core-process.ts'), {
      env: {
        ...process.env,
        PAYROLL_LOGIN_PASSWORD: password,
        ...env,
        TEST_CORE_SETTINGS: JSON.stringify(rest),
      },
      serialization: 'advanced',
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    for (const stream of [this.#process.stdout, this.#process.stderr])
      stream?.on('data', (chunk) => {
        this.#output = (this.#output + chunk).slice(-4000)
      })

    this.#process.on('message', (message: CoreMessage) => {
      if (message.kind === 'ready') {
        this.instance = message.instance
        started.resolve()
      } else if (message.kind === 'answer') {
        const answer = this.#calls.get(message.id)
        this.#calls.delete(message.id)
        if (message.error === undefined) answer?.resolve(message.value)
        else answer?.reject(new Error(message.error))
      } else {
        if (message.kind === 'shown' && message.dialog.kind === 'error')
          shown.push(`${message.dialog.title}\n${message.dialog.text}`)
        onAction(message)
      }
    })

    this.ended = new Promise((resolve) => {
      this.#process.on('close', () => {
        const reason = shown.join('\n') || this.#output || 'without a word'
        const error = new Error(`The core has ended: ${reason}`)
        started.reject(error)
        for (const call of this.#calls.values()) call.reject(error)
        resolve()
      })
    })
  }

  call(name: string, values: unknown[]) {
    const id = ++this.#lastId
    const answer = Promise.withResolvers<unknown>()
    this.#calls.set(id, answer)
    const message: CoreCall = { id, name, values }
    if (this.#process.connected) this.#process.send(message)
    else answer.reject(new Error('The core has ended'))
    // biome-ignore lint/suspicious/noExplicitAny: each caller knows its answer
    return answer.promise as Promise<any>
  }

  stop() {
    this.call('stop', []).catch(() => {})
  }
}

function freshRoot() {
  const root = mkdtempSync(join(tmpdir(), 'payroll-test-'))
  process.on('exit', () => rmSync(root, { recursive: true, force: true }))
  return root
}

/** Lets other tools drive a core: one JSON line in, one out. */
async function serveLines() {
  let core: Promise<TestCore> | undefined
  const answers = createInterface({ input: process.stdin }).on('line', async (line) => {
    const { id, call, args = [] } = JSON.parse(line)
    try {
      if (call === 'start') core = startTestCore(...(args as [TestCoreOptions?]))
      const member = (await core)?.[call as keyof TestCore] as unknown
      const value = typeof member === 'function' ? await member(...args) : member
      print({ id, ok: true, value: value ?? null })
    } catch (error) {
      print({ id, ok: false, error: (error as Error).message })
    }
  })
  await once(answers, 'close')
  await (await core)?.stop()
}

function print(answer: object) {
  process.stdout.write(`${JSON.stringify(answer)}\n`)
}

if (import.meta.main) await serveLines()
