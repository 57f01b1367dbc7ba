/*
 * Sends requests through the registered preview handler and checks type, length, body and status,
 * for one file that may be shown and four that may not.
 */
import assert from 'node:assert/strict'
import { symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { safeFileUrl } from '../../shared/invoices/files.ts'
import { getWatchDir } from '../app/instance/index.ts'
import { registerSafeFileProtocol } from './preview.ts'

test('serves the pictures and PDFs of the business folders, and nothing else', async () => {
  await using business = await openBusiness()
  registerSafeFileProtocol()
  const inside = (name: string) => path.join(getWatchDir(), name)
  const get = (address: string, method = 'GET') =>
    business.shell.answerSafeFile(new Request(address, { method }))
  // The first name has a space, a `#` and a capital extension, so it tests the encoding of the
  // address and the lower-casing too.
  for (const name of ['票 #1.PDF', '文.docx', '大.pdf']) writeFileSync(inside(name), 'abc')
  writeFileSync(path.join(business.root, '别处.pdf'), 'abc')
  // The link lies in the watch folder but leads out of it, so the file behind it must be judged by
  // its real path.
  symlinkSync(business.root, inside('链接'), 'junction')
  truncateSync(inside('大.pdf'), 101 * 1024 * 1024)

  const address = safeFileUrl(inside('票 #1.PDF'))
  const [whole, head] = [await get(address), await get(address, 'HEAD')]
  assert.deepEqual(
    [whole.headers.get('Content-Type'), await whole.text()],
    ['application/pdf', 'abc'],
  )
  assert.deepEqual([head.headers.get('Content-Length'), await head.text()], ['3', ''])
  assert.equal((await get(address, 'POST')).status, 405)
  assert.equal((await get(address.replace('local', 'other'))).status, 403)
  // A wrong type or place gives 403 and too many bytes 413; the missing file ends in a throw,
  // which the handler answers with 400.
  const refused = { '文.docx': 403, '链接/别处.pdf': 403, '大.pdf': 413, '无.pdf': 400 }
  for (const [name, status] of Object.entries(refused))
    assert.equal((await get(safeFileUrl(inside(name)))).status, status, name)
})
