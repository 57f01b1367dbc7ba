import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { after, before, test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { type DrivenView, openView } from '../../../tests/support/portal/driving.ts'
import { startTestPortal, type TestPortal } from '../../../tests/support/portal/index.ts'
import { eventually } from '../../../tests/support/waiting.ts'
import { ADDING_PATHS, pathToSend } from '../../shared/portal/addresses.ts'
import { registrableDomain } from './autofill.ts'

const PERSONAL_FORM = `<input name="phone"><input type="password"><input name="captcha"><button>登录</button>`
const UNIT_FORM = `<input placeholder="手机号"><input placeholder="单位编号"><input type="password">`
const OUTSIDE_PAGES = {
  'https://fund.example.invalid/': `<form action="/sent">${PERSONAL_FORM}</form><iframe src="https://ads.other.invalid/"></iframe>`,
  'https://ads.other.invalid/': `<form oninput="console.log('foreign frame filled')">${PERSONAL_FORM}</form>`,
  'https://hr.example.invalid/': `${PERSONAL_FORM}<script>setTimeout(() => document.body.insertAdjacentHTML('afterbegin', '${UNIT_FORM}'), 600)</script>`,
}
const TELL_INPUTS = `<script>addEventListener('change', () => console.log([...document.querySelectorAll('input')].map((input) => input.value).join('|')))</script>`

let portal: TestPortal
let core: TestCore
let view: DrivenView
/** The same server under another name is another site. */
let foreign: string

before(async () => {
  portal = await startTestPortal()
  foreign = portal.origin.replace('127.0.0.1', 'localhost')
  const outsidePages = Object.fromEntries(
    Object.entries(OUTSIDE_PAGES).map(([address, html]) => [address, html + TELL_INPUTS]),
  )
  core = await startTestCore({ env: { PAYROLL_PORTAL_HOST: portal.host }, outsidePages })
  await core.login()
  view = await openView(core, `${portal.origin}/portal/login`)
  await view.logIn()
})
after(async () => {
  await core?.stop()
  await portal?.stop()
})

const framesPage = (...addresses: string[]) =>
  `/samples/frames?addresses=${encodeURIComponent(addresses.join(' '))}`
const inAllFrames = (how: 'exec-in' | 'drain', code: string, webContentsId = view.id) =>
  core.request(`integration:${how}-all-frames`, { webContentsId, code })

test('a script reaches the portal’s own frames, each failing alone, and no other', async () => {
  await view.go(framesPage('/samples/notice', 'about:blank', foreign + framesPage('about:blank')))
  assert.deepEqual(await inAllFrames('exec-in', 'Promise.resolve()'), {
    ok: true,
    count: 3,
    totalCount: 3,
    failedCount: 0,
    mainFrameOk: true,
    skippedCount: 2,
  })
  const code = `if (window === top) throw new Error('顶层'); navigator.userActivation.isActive`
  const { results } = await inAllFrames('drain', code)
  assert.deepEqual(results.map(({ value }: { value: unknown }) => JSON.stringify(value)).sort(), [
    'false',
    'false',
    '{"__error":"Error: 顶层"}',
  ])
  assert.equal((await inAllFrames('exec-in', 'throw 1')).reason, '所有 frame 注入均失败')
  assert.match((await inAllFrames('exec-in', '1', 99)).reason, /未找到/)
  assert.equal((await view.run(`'${'工'.repeat(1e6)}'.repeat(5)`)).length, 5e6)
})

test('a view goes to no other site, by no way', async () => {
  const elsewhere = foreign + framesPage('')
  const askedBefore = portal.received('/frames').length
  await assert.rejects(openView(core, elsewhere), /不属于允许/)
  await assert.rejects(openView(core, portal.origin, 'persist:other'), /不属于允许/)
  await view.go('/samples/notice')
  await view.go(elsewhere)
  await view.go(`/samples/redirect?to=${encodeURIComponent(elsewhere)}`)
  await view.run(`void open('${elsewhere}')`)
  const { payload } = await eventually(() =>
    core.events.find(({ event }) => /open-tab/.test(event)),
  )
  assert.partialDeepStrictEqual(payload, { sourceWebContentsId: view.id, url: elsewhere })
  assert.equal(await view.run('document.title'), '通知')
  assert.equal(portal.received('/frames').length, askedBefore)
  assert.doesNotMatch(await view.run('navigator.userAgent + navigator.webdriver'), /Headless|true/)
})

test('a foreign frame that posts to an adding path gets no login lent', async () => {
  const address = portal.origin + pathToSend(ADDING_PATHS.voucher)
  const options = `{method:'POST',mode:'no-cors',credentials:'include',body:'1'}`
  const post = `javascript:void(fetch('${address}',${options}).finally(()=>console.log('posted')))`
  await view.go(framesPage(foreign + framesPage(post)))
  await eventually(() =>
    view.events().some((event) => event.kind === 'console' && event.text === 'posted'),
  )
  assert.deepEqual(portal.complaints, [])
})

test('loading again leads out of a blank page', async () => {
  await view.go('/samples/notice')
  await view.run(`void setTimeout(() => { location = 'about:blank' })`)
  await eventually(() => view.run('0').catch((error) => /不是允许的/.test(error.message)))
  await core.request('integration:webview-load', view.id)
  await eventually(async () => (await view.run('document.title').catch(() => '')) === '通知')
})

test('an installation that waits behind an alert holds up no exclusive operation', async () => {
  const installing = inAllFrames('exec-in', 'alert("请注意")')
  await eventually(() => view.events().some(({ kind }) => kind === 'dialog'))
  await assert.rejects(core.request('integrated-salary:initialize', []), /没有可用于初始化/)
  await core.request('integration:webview-answer-dialog', view.id, true)
  assert.equal((await installing).count, 1)
  assert.doesNotMatch(await core.log(), /integration:webview/)
})

test('stored logins are filled into their own site’s form, and nowhere else', async () => {
  const urls = { gongjijin: 'https://fund.example.invalid/', renshe: 'https://hr.example.invalid/' }
  await core.request('external-sites:set', urls)
  const cases = [
    ['gongjijin', '', '13900000000|mi"ma-7|'],
    ['renshe', 'D-1', '13900000000|D-1|mi"ma-7|||'],
  ] as const
  for (const [key, code, filled] of cases) {
    const login = { key, code, username: '13900000000', password: 'mi"ma-7' }
    await core.request('external-site-cred:set', login)
    const site = await openView(core, urls[key], `persist:external-${key}`)
    const said = () =>
      site.events().flatMap((event) => (event.kind === 'console' ? event.text : []))
    await eventually(() => said().includes(filled))
    assert.ok(!said().includes('foreign frame filled'))
    assert.equal(site.events().filter(({ kind }) => kind === 'navigated').length, 1)
    await assert.rejects(site.run('1'), /不是允许的一体化门户/)
  }
  assert.doesNotMatch(await core.log(), /ma-7/)
  assert.deepEqual(
    ['https://a.rs.js.gov.cn/', 'https://a.b.c.com:8/', 'x'].map(registrableDomain),
    ['js.gov.cn', 'c.com:8', ''],
  )
})

test('only web addresses go to the system’s browser', async () => {
  const open = (address: string) => core.request('integration:open-external', address)
  await assert.rejects(open('file:///etc'), { message: '已拒绝打开非 http/https 链接：file:' })
  await assert.rejects(open('门户'), { message: '无法打开外部链接：URL 非法（门户）' })
  await open(`${portal.origin}/portal/login`)
  assert.deepEqual(core.opened, [`${portal.origin}/portal/login`])
})

test('the login outlives the program, stored encrypted', async () => {
  await core.restart()
  await core.login()
  view = await openView(core, `${portal.origin}/portal/login`)
  assert.equal(await view.run('document.title'), '一体化测试门户')
  const kept = readdirSync(core.root, { recursive: true, encoding: 'utf8' }).find((path) =>
    path.endsWith(join('0101', 'kept-cookies')),
  )
  assert.ok(kept && !readFileSync(join(core.root, kept)).includes('SESSION'))
})
