import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import { defaultExternalSiteUrls } from '../../../shared/app/external-sites.ts'
import {
  listExternalSiteCredentialSummaries,
  readExternalSiteCredential,
  saveExternalSiteCredential,
} from './credentials.ts'
import { getPortalOrigin, isPortalUrl } from './portal.ts'
import { loadExternalSiteUrls, saveExternalSiteUrls } from './urls.ts'

test('a blank address goes back to the default', async () => {
  await using business = await openBusiness()
  const { db } = business
  const defaults = defaultExternalSiteUrls()
  assert.deepEqual(loadExternalSiteUrls(db), defaults)

  const gongjijin = 'https://gongjijin.example/ish/'
  assert.deepEqual(saveExternalSiteUrls(db, { gongjijin: ` ${gongjijin} ` }), {
    ...defaults,
    gongjijin,
  })
  assert.deepEqual(saveExternalSiteUrls(db, { renshe: '  ' }), defaults)
  assert.deepEqual(loadExternalSiteUrls(db), defaults)
})

test('a password is stored encrypted and never handed to the pages', async () => {
  await using business = await openBusiness()
  const { db } = business
  const login = { key: 'renshe', code: ' 12350 ', username: ' lin ', password: ' secret ' } as const
  const summary = { code: '12350', username: 'lin', hasPassword: true }
  assert.deepEqual(await saveExternalSiteCredential(login), summary)
  assert.deepEqual(await saveExternalSiteCredential({ key: 'renshe', password: '' }), summary)
  assert.deepEqual(await readExternalSiteCredential('renshe'), {
    code: '12350',
    username: 'lin',
    password: ' secret ',
  })
  assert.ok(!JSON.stringify(db.all('SELECT * FROM app_settings')).includes('secret'))

  await saveExternalSiteCredential({ key: 'renshe', code: ' ' })
  assert.deepEqual(listExternalSiteCredentialSummaries(db), {
    renshe: { ...summary, code: '' },
    gongjijin: { code: '', username: '', hasPassword: false },
  })
  assert.equal(await readExternalSiteCredential('gongjijin'), undefined)
  const unknown = { key: 'toString', username: 'lin' } as unknown as typeof login
  await assert.rejects(saveExternalSiteCredential(unknown), { message: '未知的外部站点' })
})

test('without secure storage no password is stored', async () => {
  await using business = await openBusiness({ secureStorage: false })
  await assert.rejects(
    saveExternalSiteCredential({ key: 'renshe', username: 'lin', password: 'secret' }),
    /当前系统无法安全保存密码/,
  )
  assert.equal(listExternalSiteCredentialSummaries(business.db).renshe.username, '')
  await saveExternalSiteCredential({ key: 'renshe', username: 'lin' })
})

test('an address belongs to the portal by its host and port', () => {
  const environment = { PAYROLL_PORTAL_HOST: ' Portal.example:8080 ' }
  const cases: [address: string, isPortal: boolean][] = [
    ['http://portal.example:8080/portal/login', true],
    ['https://PORTAL.example:8080', true],
    ['http://portal.example/', false],
    ['http://portal.example:8080.evil.example/', false],
    ['http://portal.example:8080@evil.example/', false],
    ['file://portal.example:8080/', false],
    ['portal.example:8080', false],
  ]
  for (const [address, isPortal] of cases)
    assert.equal(isPortalUrl(address, environment), isPortal, address)
  assert.ok(isPortalUrl(getPortalOrigin({}), { PAYROLL_PORTAL_HOST: '' }))
})
