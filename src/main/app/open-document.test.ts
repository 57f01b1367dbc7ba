import assert from 'node:assert/strict'
import { writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { openDocument } from './open-document.ts'

const business = await openBusiness()
after(() => business.close())

const cases: [name: string, isOpened: boolean][] = [
  ['工资表.xlsx', true],
  ['发票.OFD', true],
  ['手机照片.heic', true],
  ['发票.pdf.cmd', false],
  ['工资表.xlsx.lnk', false],
  ['工资表.xlsx.', false],
  ['无扩展名', false],
]
for (const [name, isOpened] of cases)
  test(`${name} is ${isOpened ? '' : 'not '}opened`, async () => {
    const file = path.join(business.root, name)
    writeFileSync(file, '')
    assert.equal(
      await openDocument(file),
      isOpened ? '' : `“${name}”不是报表、发票或备份文件，程序不会打开它`,
    )
  })

test('a folder is opened', async () => assert.equal(await openDocument(business.root), ''))
