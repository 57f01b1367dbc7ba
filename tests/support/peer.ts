import type { ChildProcess } from 'node:child_process'

type Answer = (...values: never[]) => unknown
type Message =
  { id: number; call: string; values: unknown[] } | { id: number; value?: unknown; error?: string }

/** The other process of two that call each other's functions by name. */
export class Peer {
  readonly #process: ChildProcess | NodeJS.Process
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>()
  #lastId = 0

  constructor(process: ChildProcess | NodeJS.Process, answers: Record<string, Answer>) {
    this.#process = process
    ;(process as ChildProcess).on('message', (message: Message) => {
      if ('call' in message) void this.#answer(message.id, answers[message.call], message.values)
      else this.#settle(message)
    })
  }

  // biome-ignore lint/suspicious/noExplicitAny: each caller knows its answer
  call(name: string, ...values: unknown[]): Promise<any> {
    if (!this.#process.connected) return Promise.reject(new Error('The core has ended'))
    const id = ++this.#lastId
    const answer = Promise.withResolvers<unknown>()
    this.#calls.set(id, answer)
    this.#send({ id, call: name, values })
    return answer.promise
  }

  /** Fails every call that still waits. */
  end(error: Error) {
    for (const { reject } of this.#calls.values()) reject(error)
    this.#calls.clear()
  }

  async #answer(id: number, answer: Answer, values: unknown[]) {
    try {
      this.#send({ id, value: await answer(...(values as never[])) })
    } catch (error) {
      this.#send({ id, error: error instanceof Error ? error.message : String(error) })
    }
  }

  #settle({ id, value, error }: { id: number; value?: unknown; error?: string }) {
    const call = this.#calls.get(id)
    this.#calls.delete(id)
    if (error === undefined) call?.resolve(value)
    else call?.reject(new Error(error))
  }

  #send(message: Message) {
    // The other one may have ended just now; on Windows the failure comes later.
    if (this.#process.connected) (this.#process as ChildProcess).send(message, () => {})
  }
}
