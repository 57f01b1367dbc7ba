/** The login, the menu with its frames, and the account sets. */

import assert from 'node:assert/strict'
import { randomUUID } from 'node:crypto'
import { type Area, DIGITS, defineArea, page, redirect } from '../area.ts'
import { AGENCY_ID } from './salary.ts'

interface Framework {
  /** The cookies of those who are logged in, one for each of `COOKIE_PATHS`; empty it to end every login. */
  logins: Set<string>
  accountSets: { id: string; agency_code?: string; text: string }[]
  /**
   * The one choice for the whole portal, not one for each login; `baseData` picks its projects by
   * it.
   */
  accountSetId: string
  menus: NonNullable<Area['menus']>
}

/**
 * Told by the session route and demanded back by `changeAcctSet`.
 */
const USER_ID = 'U-0101'
/** The payments run on a server of their own, which knows a login by its own cookie. */
const COOKIE_PATHS = { SESSION: '/', JSESSIONID: '/pay-voucher-server' }
const time = DIGITS

/**
 * Asks for each cookie whose path begins the requested one: `/portal/home` needs `SESSION` alone,
 * `/pay-voucher-server/x` needs both. `logins` holds whole `name=value` texts, so a cookie with an
 * unknown value does not count, and no cookies at all means no login.
 */
export function isLoggedIn({ logins }: Framework, path: string, cookies = ''): boolean {
  return Object.entries(COOKIE_PATHS)
    .filter(([, boundTo]) => path.startsWith(boundTo))
    .every(([name]) =>
      cookies.split('; ').some((cookie) => cookie.startsWith(`${name}=`) && logins.has(cookie)),
    )
}

export function loginPage(): Response {
  // `_top` makes the answer to the login replace the whole window, even if the form was shown
  // inside a frame.
  return page(
    '登录',
    `<h2>一体化测试门户</h2><p>这里的单位和人员都是虚构的。</p>
    <form method="post" action="/portal/doLogin" target="_top"><button>登录</button></form>`,
  )
}

function menuEntry({ text, address, under = [] }: Framework['menus'][number]): string {
  // Wraps from the last title outwards, so the first of `under` is the outermost fold: `['A',
  // 'B']` gives A, in it B, in it the link. The link's target is the frame named `work` in
  // `/portal/menu`.
  return under.reduceRight(
    (inner, title) => `<details><summary>${title}</summary>${inner}</details>`,
    `<div><a href="${address}" target="work">${text}</a></div>`,
  )
}

export const framework = defineArea<Framework>({
  invent: ({ unit }) => ({
    logins: new Set(),
    accountSets: [{ id: 'S-1', agency_code: unit.unitImportCode, text: unit.unitFullName }],
    accountSetId: 'S-1',
    menus: [],
  }),
  routes: [
    {
      path: '/favicon.ico',
      isPublic: true,
      answer: () => new Response(undefined, { status: 404 }),
    },
    { path: '/portal/login', answer: () => redirect('/portal/home') },
    {
      path: '/portal/doLogin',
      isPublic: true,
      body: { type: 'form', fields: {} },
      // Each login gets fresh random cookies and leaves earlier ones valid. `append` matters:
      // `set` would keep only the last of the two `set-cookie` headers.
      answer(_call, { logins }) {
        const home = redirect('/portal/home')
        for (const [name, path] of Object.entries(COOKIE_PATHS)) {
          const cookie = `${name}=${randomUUID()}`
          logins.add(cookie)
          home.headers.append('set-cookie', `${cookie}; Path=${path}; HttpOnly`)
        }
        return home
      },
    },
    {
      path: '/portal/home',
      answer: ({ school }) =>
        page(
          '一体化测试门户',
          `<b>${school.unit.unitFullName}</b>
          <iframe src="/portal/menu" style="width: 100%; height: calc(100vh - 70px)"></iframe>`,
        ),
    },
    {
      path: '/portal/menu',
      // Reads `menus` at each request, so entries added to the state later show up on the next
      // load.
      answer: (_call, { menus }) =>
        page(
          '菜单',
          `<div style="display: flex; height: calc(100vh - 24px)">
            <nav style="width: 150px">
              ${menus.map(menuEntry).join('')}
            </nav>
            <iframe name="work" style="flex: 1"></iframe>
          </div>`,
        ),
    },
    {
      path: '/new-framework-engin2/userAcctSets',
      query: { time },
      answer: (_call, { accountSets }) => ({ status_code: '0000', data: accountSets }),
    },
    {
      path: '/new-framework-engin2/userSession/user',
      query: { time },
      // The name is looked up by the chosen id; if a test has removed that set, `acctSetName` is
      // left out of the JSON.
      answer: (_call, { accountSets, accountSetId }) => ({
        status_code: '0000',
        data: {
          userId: USER_ID,
          acctSetId: accountSetId,
          acctSetName: accountSets.find(({ id }) => id === accountSetId)?.text,
        },
      }),
    },
    {
      path: '/framework-engin2/userSession/user',
      // Describes the school's own unit, whichever account set is chosen.
      answer: ({ school: { unit } }) => ({
        status_code: '0000',
        data: {
          orgId: AGENCY_ID,
          userCode: `${unit.unitImportCode}-0101`,
          orgName: unit.unitFullName,
        },
      }),
    },
    {
      path: '/new-framework-engin2/changeAcctSet',
      query: { userId: USER_ID, acctSetId: /./, time },
      answer({ query }, state) {
        // Checked before the state changes, so a refused request leaves the earlier choice in
        // place.
        assert.ok(
          state.accountSets.some(({ id }) => id === query.acctSetId),
          'unknown account set',
        )
        state.accountSetId = query.acctSetId
        return { status_code: '0000' }
      },
    },
  ],
})
