/*
 * Compares a request with its route and throws an assertion error at the first mismatch.
 * `readStrictly` goes through method, query, content type and body in that order, so the body is
 * read only after the rest has passed. Query and body fields go through `assertFields`, which
 * turns down names the route doesn't list and asks `fits` about the others.
 */
import assert from 'node:assert/strict'
import type { IncomingMessage } from 'node:http'
import { buffer } from 'node:stream/consumers'
import type { Fields, Route } from './area.ts'

const CONTENT_TYPES = {
  json: /^application\/json\b/,
  form: /^application\/x-www-form-urlencoded\b/,
  multipart: /^multipart\/form-data;/,
}

/** Reads a request, and fails unless it is just what the route takes. */
export async function readStrictly(route: Route<never>, request: IncomingMessage, url: URL) {
  assert.equal(request.method, route.body || route.isBarePost ? 'POST' : 'GET', 'wrong method')
  const query = Object.fromEntries(url.searchParams)
  assertFields(query, route.query ?? {})
  if (!route.body) return { query, body: {} }

  const { type, fields } = route.body
  const contentType = request.headers['content-type'] ?? ''
  assert.match(contentType, CONTENT_TYPES[type], 'wrong content type')
  const bytes = await buffer(request)
  if (route.body.isEmpty) {
    assert.equal(bytes.length, 0, 'takes no body')
    return { query, body: {} }
  }
  // A `Response` with the request's own content type does the parsing, since the multipart
  // boundary stands in that header.
  const sent = new Response(bytes, { headers: { 'content-type': contentType } })
  const body = type === 'json' ? await sent.json() : fieldsOfForm(await sent.formData())
  if (fields) assertFields(body, fields)
  return { query, body }
}

export function assertFields(sent: Record<string, unknown>, fields: Fields) {
  const unknown = Object.keys(sent).filter((name) => !(name in fields))
  assert.ok(!unknown.length, `unknown fields: ${unknown}`)
  for (const [name, expected] of Object.entries(fields))
    assert.ok(fits(sent[name], expected), `wrong ${name}: ${JSON.stringify(sent[name])}`)
}

function fieldsOfForm(form: FormData) {
  // A name sent once gives its value, a repeated one a list: a=1&a=2 becomes ['1', '2'].
  const valueUnder = (name: string) =>
    form.getAll(name).length > 1 ? form.getAll(name) : form.get(name)
  return Object.fromEntries([...form.keys()].map((name) => [name, valueUnder(name)]))
}

function fits(value: unknown, expected: Fields[string]) {
  if (typeof expected === 'function') return expected(value)
  if (expected instanceof RegExp) return typeof value === 'string' && expected.test(value)
  return value === expected
}
