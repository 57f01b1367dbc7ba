/*
 * Forks the test core as a child process, passes its settings through the environment and talks to
 * it through a Peer. The child's `started` call fills `instance` and resolves the promise of that
 * name, so await it before reading `instance`. When the process closes, a start still pending is
 * rejected, and the peer is ended with an error that carries the last output. `stop` asks the
 * child to end and does not wait, `kill` forces it; `ended` tells when it is over.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { AppInstance } from '../../src/shared/app/instance.ts'
import type { TestCoreOptions } from './core.ts'
import { Peer } from './peer.ts'

export const defaultPassword = '246810'

/** What the core's process reads at its start. */
export type CoreSettings = TestCoreOptions & { root: string; hasWindow?: boolean }

/** One run of the core, from its start to the end of its process. */
export class RunningCore {
  instance!: AppInstance
  readonly started: Promise<void>
  ended: Promise<void>
  readonly peer: Peer
  readonly #process: ChildProcess

  constructor(settings: CoreSettings, answers: Record<string, (...values: never[]) => unknown>) {
    const { env, password = defaultPassword, ...rest } = settings
    const process = fork(join(import.meta.dirname, 'core-process.ts'), {
      env: {
        ...globalThis.process.env,
        TMPDIR: rest.root,
        TEMP: rest.root,
        PAYROLL_LOGIN_PASSWORD: password,
        ...env,
        TEST_CORE_SETTINGS: JSON.stringify(rest),
      },
      serialization: 'advanced',
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    let output = ''
    for (const stream of [process.stdout, process.stderr])
      stream?.on('data', (chunk) => {
        output = (output + chunk).slice(-4000)
      })

    const started = Promise.withResolvers<void>()
    this.started = started.promise
    this.#process = process
    this.peer = new Peer(process, {
      ...answers,
      // Stands after the spread, so that an answer of the same name cannot displace it.
      started: (instance: AppInstance) => {
        this.instance = instance
        started.resolve()
      },
    })
    // Unlike `exit`, `close` comes after the output streams have ended, so the error has the last
    // words too. Rejecting a start that was already resolved does nothing.
    this.ended = once(process, 'close').then(() => {
      const error = new Error(`The core has ended. ${output}`)
      started.reject(error)
      this.peer.end(error)
    })
  }

  stop() {
    this.peer.call('stop').catch(() => {})
  }

  kill() {
    this.#process.kill('SIGKILL')
  }
}
