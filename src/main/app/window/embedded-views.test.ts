import assert from 'node:assert/strict'
import { test } from 'node:test'
import { isAllowedWebviewUrl } from './embedded-views.ts'

process.env.PAYROLL_PORTAL_HOST = 'portal.test:8080'
const urls = { renshe: 'https://renshe.test/index/', gongjijin: 'https://gjj.test/ish/' }

const cases: [partition: string, address: string, isAllowed: boolean][] = [
  ['persist:integrated-portal-1', 'http://portal.test:8080/login?a=1', true],
  ['persist:integrated-portal2-1', 'https://portal.test:8080/', true],
  ['budget-key-7', 'http://portal.test:8080/', true],
  ['persist:integrated-portal-1', 'http://portal.test/', false],
  ['persist:integrated-portal-1', 'http://portal.test.evil.test:8080/', false],
  ['persist:integrated-portal-1', 'http://user@portal.test:8080/', false],
  ['persist:integrated-portal-1', 'file:///etc/hosts', false],
  ['persist:integrated-portal-1', 'no address', false],
  ['persist:external-renshe', 'https://renshe.test/other', true],
  ['persist:external-renshe', 'http://renshe.test/index/', false],
  ['persist:external-renshe', 'https://gjj.test/ish/', false],
  ['persist:external-gongjijin', 'https://gjj.test/ish/', true],
  ['persist:external-other', 'https://renshe.test/index/', false],
  ['persist:anything', 'http://portal.test:8080/', false],
]
for (const [partition, address, isAllowed] of cases)
  test(`${partition} ${isAllowed ? 'shows' : 'refuses'} ${address}`, () =>
    assert.equal(isAllowedWebviewUrl(address, partition, urls), isAllowed))
