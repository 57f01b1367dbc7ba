/** A strict stand-in for the phones' capture cloud, and invented captures for it to hand out. */

import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import { parseJsonRecord } from '../../src/shared/json.ts'
import type { MobileAccount } from '../../src/shared/travel-mobile/captures.ts'
import { PNG_BYTES } from './invoice-files.ts'
import { SCHOOL_UNIT } from './school.ts'

type Members = Record<string, unknown>
type Attachment = { id: string; file_name?: string; mime_type?: string; file_size?: number }
export type CloudCapture = Members & {
  id: string
  tenant_id: string
  status: string
  version: number
  attachments: Attachment[]
}
type CloudAccount = MobileAccount & { tenant: string; password: string }

interface Call {
  name: CallName
  tenant: string
  headers: IncomingMessage['headers']
  /** The identifiers in its path. */
  ids: string[]
  query: URLSearchParams
  /** Of a form, its parts. */
  body: Members
}

/** Method and path of each call, and the members that its body must have. */
const CALLS = {
  pull: ['GET invoice-captures/pull', ''],
  download: ['GET invoice-captures/*/attachments/*', ''],
  upload: ['POST invoice-captures/*/attachments', 'file'],
  ack: ['POST invoice-captures/*/ack', 'desktop_invoice_id desktop_result status version'],
  subjects: ['POST account-subjects', 'subjects'],
  accounts: ['GET mobile-accounts', ''],
  saveAccount: ['POST mobile-accounts', 'display_name id password role username'],
  resetPassword: ['POST mobile-accounts/*/reset-password', 'password'],
  disable: ['POST mobile-accounts/*/disable', ''],
}
type CallName = keyof typeof CALLS
/** Each happens once, to the next call of its name. */
type Trouble = 'fails' | 'no JSON' | 'silent'

const TOKEN = 'sample-desktop-token'
const DEFAULT_PASSWORD = '135790'

/** Number 1 is c1, the invoice 24430000000000090001 over 101 yuan, with one picture. */
export function sampleCapture(number: number, changes: Partial<CloudCapture> = {}): CloudCapture {
  return {
    id: `c${number}`,
    tenant_id: `unt_${SCHOOL_UNIT.unitImportCode}`,
    status: 'pending',
    version: 1,
    invoice_no: `244300000000000${90000 + number}`,
    issue_date: '2024-03-15',
    total_amount: 100 + number,
    amount_without_tax: 97 + number,
    tax_amount: 3,
    seller_name: '澄阜县云帆文具店',
    buyer_name: SCHOOL_UNIT.unitFullName,
    verify_status: 'verified',
    attachments: [{ id: 'a1', file_name: 'scan.png', mime_type: 'image/png' }],
    ...changes,
  }
}

/** Listens on loopback. Start the program with its `env`; change its members to change its answers. */
export async function startCaptureCloud(captures: CloudCapture[] = []) {
  // `cloud` and `answers` are set further down, which works because nobody can know the port
  // before this function has answered.
  const server = createServer(async (request, response) => {
    try {
      const call = await readCall(request)
      // Only a call that `readCall` accepts is recorded; one with a wrong token, path or body is
      // answered with an error and leaves no trace here. A call that then meets trouble is
      // recorded.
      cloud.calls.push(call)
      const trouble = cloud.troubles[call.name]
      // Taken away before it takes effect, so that a repeated call gets a proper answer.
      delete cloud.troubles[call.name]
      // The response stays open without a word, so the caller waits until it gives up or the cloud
      // is disposed of.
      if (trouble === 'silent') return
      if (trouble === 'no JSON') return response.writeHead(502).end('<h1>Bad Gateway</h1>')
      // As careless servers do, it quotes the token.
      if (trouble === 'fails') refuse(500, `服务繁忙 ${request.headers.authorization}`)
      // A test can hold the answer back here, or change the cloud between the request and its
      // answer. An error thrown by it becomes the reply.
      await cloud.beforeAnswer?.(call.name)
      const reply = answers[call.name](call)
      response.end(reply instanceof Uint8Array ? reply : JSON.stringify(reply))
    } catch (error) {
      // Errors from `refuse` bring their status; any other, such as a path that cannot be decoded,
      // counts as a bad request.
      const { status = 400, message } = error as Error & { status?: number }
      response.writeHead(status).end(JSON.stringify({ error: message }))
    }
  })
  // Port 0 lets the system choose a free one, and `unref` keeps a forgotten server from holding
  // the test process open.
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  // The handler reads these members anew at each request. `captures` is the caller's own array,
  // and uploads and acknowledgements change the objects in it.
  const cloud = {
    url,
    token: TOKEN,
    env: {
      PJXT_CAPTURE_SERVER_URL: url,
      PJXT_ACCOUNT_SERVER_URL: url,
      PJXT_DESKTOP_SYNC_TOKEN: TOKEN,
      PAYROLL_SCAN_DEFAULT_PASSWORD: DEFAULT_PASSWORD,
    },
    captures,
    accounts: [] as CloudAccount[],
    calls: [] as Call[],
    callsOf: (name: CallName): Call[] => cloud.calls.filter((call) => call.name === name),
    troubles: {} as Partial<Record<CallName, Trouble>>,
    ignoresOffset: false,
    beforeAnswer: undefined as ((name: CallName) => unknown) | undefined,
    async [Symbol.asyncDispose]() {
      // Closing alone would wait for open requests, and a silent one never ends by itself.
      server.close().closeAllConnections()
    },
  }

  // A capture of another tenant is answered like one that does not exist.
  const captureOf = ({ tenant, ids }: Call) =>
    cloud.captures.find(({ id, tenant_id }) => id === ids[0] && tenant_id === tenant) ??
    refuse(404, '扫码记录不存在')
  const accountOf = (tenant: string, id: unknown) =>
    cloud.accounts.find((it) => it.id === id && it.tenant === tenant) ?? refuse(404, '账号不存在')
  // Takes out the tenant and the password, which the cloud keeps for itself.
  const listAccounts = (call: Call) => ({
    accounts: cloud.accounts
      .filter(({ tenant }) => tenant === call.tenant)
      .map(({ tenant, password, ...account }) => account),
  })

  const answers: Record<CallName, (call: Call) => object> = {
    pull({ tenant, query }) {
      // The first page must leave the offset out: an explicit 0 is refused, as is any page size
      // but 200.
      if (query.get('limit') !== '200' || query.get('offset') === '0') refuse(400, '分页参数无效')
      const statuses = query.get('status')?.split(',') ?? refuse(400, '缺少状态')
      // A missing offset becomes 0. Of 450 captures, offset 400 gives the last 50; with
      // `ignoresOffset` every page is the first 200 again.
      const offset = cloud.ignoresOffset ? 0 : Number(query.get('offset'))
      const found = cloud.captures.filter(
        ({ tenant_id, status }) => tenant_id === tenant && statuses.includes(status),
      )
      return { items: found.slice(offset, offset + 200) }
    },
    download(call) {
      const isListed = captureOf(call).attachments.some(({ id }) => id === call.ids[1])
      return isListed ? PNG_BYTES : refuse(404, '附件不存在')
    },
    upload(call) {
      const capture = captureOf(call)
      const { file } = call.body
      if (!(file instanceof File)) refuse(400, '缺少文件')
      const id = `a${capture.attachments.length + 1}`
      capture.attachments.push({ id, file_name: file.name, mime_type: file.type })
      // An acknowledgement that still names the version from before the upload is now refused with
      // 409.
      capture.version += 1
      return { capture, attachments: capture.attachments }
    },
    ack(call) {
      const capture = captureOf(call)
      const { version, status, desktop_invoice_id } = call.body
      if (status !== 'imported' || typeof desktop_invoice_id !== 'string') refuse(400, '回写无效')
      if (version !== capture.version) refuse(409, '记录已被修改')
      // Changes the stored capture itself, so a later pull of pending ones no longer finds it.
      // Version 1 becomes 2, and the same acknowledgement sent twice fails the second time.
      return Object.assign(capture, { status, version: capture.version + 1 })
    },
    subjects: ({ body: { subjects } }) =>
      Array.isArray(subjects) ? { count: subjects.length } : refuse(400, '科目无效'),
    accounts: listAccounts,
    saveAccount(call) {
      const { id, username, display_name, password, role } = call.body as Record<string, string>
      if (role !== 'staff' || !/^\d{11}$/.test(username)) refuse(400, '手机号无效')
      // An empty `id` asks for a new account. It is added blank with the default password, and the
      // next lines pick it up as the last in the list and fill it in.
      if (!id) cloud.accounts.push(newAccount(call.tenant, `u${cloud.accounts.length + 1}`))
      const account = id ? accountOf(call.tenant, id) : cloud.accounts[cloud.accounts.length - 1]
      // An empty password adds nothing, so the account keeps the one it has.
      Object.assign(account, { username, display_name }, password && { password })
      return listAccounts(call)
    },
    resetPassword(call) {
      accountOf(call.tenant, call.ids[0]).password = String(call.body.password)
      return listAccounts(call)
    },
    disable(call) {
      // The account stays in the list, and its `account_status` does not change.
      accountOf(call.tenant, call.ids[0]).binding_status = 'disabled'
      return listAccounts(call)
    },
  }
  return cloud
}

/**
 * Checks the token, then the tenant, the route and the body, and the first that fails decides the
 * status.
 */
async function readCall(request: IncomingMessage): Promise<Call> {
  const { method, headers } = request
  if (headers.authorization !== `Bearer ${TOKEN}`) refuse(401, '同步凭据无效')
  const tenant = String(headers['x-tenant-id'] ?? refuse(400, '缺少租户'))
  const { pathname, searchParams: query } = new URL(`http://127.0.0.1${request.url}`)
  for (const [name, [route, members]] of Object.entries(CALLS)) {
    const pattern = route.replace(' ', ' /api/pjxt/desktop/').replaceAll('*', '([^/]+)')
    const ids = new RegExp(`^${pattern}$`).exec(`${method} ${pathname}`)?.slice(1)
    if (!ids) continue
    const body = method === 'POST' ? await readBody(request, name === 'upload') : {}
    // The names are compared as one sorted text, so those in `CALLS` must stand in alphabetical
    // order, and a member too many is refused like a missing one. A POST without members still
    // needs an empty JSON object.
    if (Object.keys(body).sort().join(' ') !== members) refuse(400, '请求内容无效')
    return {
      name: name as CallName,
      tenant,
      headers,
      query,
      body,
      ids: ids.map(decodeURIComponent),
    }
  }
  refuse(404, '接口不存在')
}

async function readBody(request: IncomingMessage, isForm: boolean): Promise<Members> {
  const type = request.headers['content-type'] ?? ''
  // The content type goes along because it holds the boundary by which `formData` finds the parts.
  const content = new Response(await buffer(request), { headers: { 'content-type': type } })
  if (isForm) return Object.fromEntries(await content.formData())
  // Compares the whole header, so even an added charset is refused.
  if (type !== 'application/json') refuse(415, '内容类型无效')
  return parseJsonRecord(await content.text()) ?? refuse(400, '请求内容无效')
}

function newAccount(tenant: string, id: string): CloudAccount {
  const states = { account_status: 'active', binding_status: 'active' }
  return { id, tenant, username: '', password: DEFAULT_PASSWORD, capture_count: 0, ...states }
}

/**
 * The declared `never` lets it stand after `??` and tells the compiler that a check which calls it
 * has held from there on.
 */
function refuse(status: number, message: string): never {
  throw Object.assign(new Error(message), { status })
}
