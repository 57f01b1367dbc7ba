/** A strict stand-in for the travel service, and invented registrations for it to hand out. */

import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { normalizeTravelEdit, type TravelEditLine } from '../../src/shared/travel-mobile/edit.ts'
import type {
  SettingsBySchool,
  TravelRegistration,
} from '../../src/shared/travel-mobile/registration.ts'

/**
 * `fails` is a refusal in JSON with status 200, given only to requests that pass all checks. The
 * other three strike before the request is looked at.
 */
export type TravelServiceTrouble = 'fails' | 'no JSON' | 'silent' | 'hangs up'

/** 2 days at 100, transport 35.5 and hotel 200: 435.5. */
export function sampleTripLine(changes: Partial<TravelEditLine> = {}): TravelEditLine {
  return {
    travel_date: '2024-03-18',
    start_place: '澄阜县',
    end_place: '长沙市 岳麓区',
    purpose: '教研培训',
    days: 2,
    allowance_standard: 100,
    transport_fee: 35.5,
    hotel_fee: 200,
    ...changes,
  }
}

/** Number 1 is 70001, CL20240001; the amounts follow from the lines. */
export function sampleRegistration(
  number = 1,
  changes: Partial<Omit<TravelRegistration, 'lines'>> = {},
  lines = [sampleTripLine()],
): TravelRegistration {
  // The zero totals and the empty lines only complete the type; the normalized edit replaces them.
  const head: TravelRegistration = {
    id: 70000 + number,
    application_no: `CL2024${String(number).padStart(4, '0')}`,
    applicant_name: '张三 李四、王五',
    unit_name: '澄阜县青禾小学',
    school_id: 12,
    school_name: '青禾小学',
    school_code: '001101',
    department: '教导处',
    transport: '',
    traveler_count: 3,
    remark: '培训',
    status: 'registered',
    created_at: '2024-03-19 08:30:00',
    updated_at: '2024-03-19 08:30:00',
    submitted_at: '2024-03-19 08:30:00',
    total_days: 0,
    total_amount: 0,
    lines: [],
  }
  // The changes come last, so they win over calculated amounts, and nothing is calculated anew
  // from them: a changed `total_amount` stands even if the lines say otherwise.
  return { ...head, ...normalizeTravelEdit({ ...head, lines }, head), ...changes }
}

/** One trip for each of these people, in the given month. */
export function inventRegistrations(
  names: readonly string[],
  month: string,
  school: Partial<TravelRegistration> = {},
) {
  const places = ['长沙市 岳麓区', '株洲市', '湘潭市 雨湖区']
  // The fifth name, index 4, travels on day 05 to 株洲市 for 2 days. There must be no more names than
  // the month has days, or the dates stop being real.
  return names.map((applicant_name, index) => {
    const travel_date = `${month}-${String(index + 1).padStart(2, '0')}`
    const line = sampleTripLine({
      travel_date,
      end_place: places[index % 3],
      days: 1 + (index % 3),
    })
    // The school's fields come first, so they can't replace the applicant or the date.
    const head = {
      ...school,
      applicant_name,
      traveler_count: 1,
      remark: '',
      created_at: travel_date,
    }
    // Numbers start at 1 in each call, so two calls give the same ids and application numbers.
    return sampleRegistration(index + 1, head, [line])
  })
}

/** Listens on loopback. Start the program with its `env`; change its members to change its answers. */
export async function startTravelService({
  applications = [sampleRegistration()],
  key = 'sample+travel/key',
  keyHeader = 'x-access-key',
  keyParameter = 'accessKey',
} = {}) {
  // Reads `service` at each request, so a change in the middle of a test counts from the next
  // request on.
  const server = createServer((request, response) => {
    // Counts refused and unanswered requests too.
    service.requestCount += 1
    // Leaves the connection open without a reply, so the client has to give up by itself.
    if (service.trouble === 'silent') return
    if (service.trouble === 'hangs up') return request.socket.destroy()
    if (service.trouble === 'no JSON') return response.writeHead(502).end('<h1>Bad Gateway</h1>')
    const [status, reply] = answer(request)
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(reply))
  })
  // Port 0 lets the system pick a free one, so services can run side by side. `unref` keeps a
  // forgotten service from holding up the end of the process.
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  function answer({ method, url: target = '', headers }: IncomingMessage): [number, object] {
    const refusal = (error: string) => ({ success: false, error })
    // A request's target has only path and query, so the base address is put in front to parse it.
    const { pathname, searchParams } = new URL(url + target)
    const known = [keyParameter, 'status', 'month', 'keyword']
    if (method !== 'GET') return [405, refusal('不支持的请求方法')]
    if (pathname !== '/travel/applications') return [404, refusal('接口不存在')]
    // The key must be in the header and in the query, both times exactly. Node lowercases the
    // names of incoming headers, so `keyHeader` must be lowercase.
    if (headers[keyHeader] !== key || searchParams.get(keyParameter) !== key)
      return [401, refusal('访问密钥无效')]
    if ([...searchParams.keys()].some((name) => !known.includes(name)))
      return [400, refusal('未知的参数')]
    // As careless servers do, it quotes the request, key and all.
    if (service.trouble === 'fails') return [200, { success: false, message: `查询失败 ${target}` }]
    // `status`, `month` and `keyword` are accepted but filter nothing; the whole list goes out
    // each time.
    const { applications, settingsBySchool } = service
    return [200, { success: true, data: { applications, settingsBySchool } }]
  }

  // `applications`, `settingsBySchool` and `trouble` are the members to change. The checks use the
  // original key, so another `key` here has no effect on them.
  const service = {
    url,
    key,
    env: { PAYROLL_TRAVEL_URL: url, PAYROLL_TRAVEL_KEY: key },
    applications,
    settingsBySchool: {
      12: { reimbursementSubject: '差旅费', defaultTransport: '客车', unitName: '青禾小学' },
    } as SettingsBySchool,
    trouble: undefined as TravelServiceTrouble | undefined,
    requestCount: 0,
    async [Symbol.asyncDispose]() {
      // Closing only stops new connections; those still open, such as the ones left by `silent`,
      // have to be cut as well.
      server.close().closeAllConnections()
    },
  }
  return service
}
