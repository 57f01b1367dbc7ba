/** What a file in `areas/` exports: one module of the test portal, with its pages and interfaces. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import type { School } from '../school.ts'

/** A text or number stands for itself; a pattern or function judges what was sent. */
export type Fields = Record<
  string,
  string | number | boolean | RegExp | ((sent: unknown) => unknown)
>

export interface Call {
  readonly query: Record<string, string>
  /** Of a multipart body, an uploaded file is a `File`, and a name that comes twice a list. */
  // biome-ignore lint/suspicious/noExplicitAny: the route's fields have checked it
  readonly body: Record<string, any>
  readonly school: School
  /** The state of another area. */
  of<State>(area: Area<State>): State
}

export interface Route<State> {
  path: string
  /** Exactly these parameters, `menuid` among them. */
  query?: Fields
  /** A route with a body takes POST, any other GET. Without `fields` the route checks them itself. */
  body?: { type: 'json' | 'form' | 'multipart'; fields?: Fields; isEmpty?: boolean }
  /** Takes POST although it has no body. */
  isBarePost?: boolean
  /** Needs no login. */
  isPublic?: boolean
  /** Anything but a `Response` is sent as JSON. An error refuses the request and fails the test. */
  answer(call: Call, state: State): unknown
}

export interface Area<State = unknown> {
  /** Its entries in the portal's menu; each opens a page in the frame beside it, and may be folded `under` others. */
  menus?: { text: string; address: string; under?: string[] }[]
  /** What it holds at the start. Tests read and change it through `portal.of(area)`. */
  invent(school: School): State
  routes: Route<State>[]
  /** For a module that checks and answers its requests itself; 400 or false is its refusal. */
  server?: {
    takes(url: URL): boolean
    answer(state: State, request: IncomingMessage, response: ServerResponse): Promise<boolean>
  }
}

export function defineArea<State>(area: Area<State>): Area<State> {
  return area
}

export const DIGITS = /^\d+$/

export function page(title: string, body: string, headers: Record<string, string> = {}): Response {
  const style = 'body { margin: 12px; font: 14px/1.8 sans-serif } iframe { border: 1px solid #ccc }'
  return new Response(
    `<!doctype html><html lang="zh-CN"><title>${title}</title><style>${style}</style>${body}</html>`,
    { headers: { 'content-type': 'text/html; charset=utf-8', ...headers } },
  )
}

export function attachment(name: string, bytes: Uint8Array): Response {
  return new Response(new Uint8Array(bytes), {
    headers: {
      'content-type': 'application/octet-stream',
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(name)}`,
    },
  })
}

export function redirect(location: string, headers: Record<string, string> = {}): Response {
  return new Response(undefined, { status: 302, headers: { location, ...headers } })
}
