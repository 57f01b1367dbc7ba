/*
 * Checks how invoice files are archived, renamed, replaced and deleted, by sending requests to a
 * running test core and comparing its answers with the files on disk and the invoice table. The
 * tests share one core and one database, so each uses invoice ids of its own and nothing is reset
 * between them.
 */
import assert from 'node:assert/strict'
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../tests/support/core.ts'
import {
  askReimbursement,
  dropInvoiceFile,
  sampleInvoice,
} from '../../../tests/support/invoices.ts'

/**
 * The fixed clock makes the month folder 2025-03 in the expected paths predictable.
 */
const core = await startTestCore({ now: '2025-03-10T09:00:00' })
after(() => core.stop())
await core.login()

const ask = (action: string, ...values: unknown[]) =>
  askReimbursement(core, `invoice:${action}`, ...values)
const fileOf = async (id: number) =>
  (await core.sql('SELECT file_path FROM invoice WHERE id = ?', id))[0].file_path

/**
 * Archives a file first and then inserts a record that points to it, as the path is known only
 * after archiving. The upper-case .PNG lets callers check that the ending becomes lower case.
 */
async function invoiceWithFile(id: number) {
  const file = await ask('archiveFile', await dropInvoiceFile(core, `${id}.PNG`, `图${id}`))
  const sql = 'INSERT INTO invoice (id, invoice_no, file_path) VALUES (?, ?, ?)'
  await core.sql(sql, id, sampleInvoice(id).invoice_no, file)
  return file
}

test('an invoice follows its file to the descriptive name, which is given once', async () => {
  const name = { invoiceDate: '2025-03-05', sellerName: '甲/乙: 店' }
  // Both invoices ask for the same descriptive name, so the second must get _v2 and not overwrite
  // the first.
  for (const [index, ending] of ['.png', '_v2.png'].entries()) {
    const filePath = await invoiceWithFile(index + 1)
    assert.match(filePath, /2025-03.\d{13}_[\da-z]{6}\.png$/)
    const renamed = await ask('renameArchive', { ...name, filePath })
    // The slash, the colon and the space each become an underscore, hence the two in a row.
    assert.equal(path.basename(renamed), `2025-03-05_甲_乙__店${ending}`)
    assert.deepEqual([await fileOf(index + 1), existsSync(filePath)], [renamed, false])
    // Renaming a file that has its descriptive name already returns the same path, without another
    // suffix.
    assert.equal(await ask('renameArchive', { ...name, filePath: renamed }), renamed)
  }
})

test('a number is a duplicate only together with its code', async () => {
  await invoiceWithFile(3)
  const file = await dropInvoiceFile(core, '另一张.png', '另一张')
  const invoiceNo = sampleInvoice(3).invoice_no
  // Uses the plain request because the refusal itself is examined, including the record that the
  // number clashes with.
  const refused = await core.request('reimbursement:invoice:archiveFile', file, { invoiceNo })
  assert.deepEqual(
    [refused.error, refused.duplicate, refused.layer, refused.existing.id],
    ['已存在重复发票', true, 'invoice_no', 3],
  )
  assert.ok(await ask('archiveFile', file, { invoiceNo, invoiceCode: '032002400111' }))
})

test('a new attachment sends the old one to the trash, or changes nothing', async () => {
  const old = await invoiceWithFile(4)
  const chosen = path.join(core.root, '新.JPG')
  writeFileSync(chosen, '新')
  const attach = () => ask('attachFileToRecord', { invoiceId: 4, invoiceNo: '4' })
  // No dialog answer is queued yet, so the choice counts as cancelled.
  assert.deepEqual(await attach(), { canceled: true })

  // Two answers: one for the attachment that succeeds and one for the attempt that fails below.
  await core.queueDialogs(chosen, chosen)
  const { filePath, oldFileMovedTo } = await attach()
  assert.match(filePath, /mobile_uploads.2025-03.4\.jpg$/)
  assert.deepEqual([await fileOf(4), existsSync(old)], [filePath, false])
  assert.equal(readFileSync(oldFileMovedTo, 'utf8'), '图4')

  // Makes every update of an invoice fail, after the file has been chosen.
  await core.sql(`CREATE TRIGGER full BEFORE UPDATE ON invoice BEGIN SELECT RAISE(FAIL, '满'); END`)
  await assert.rejects(attach(), /满/)
  await core.sql('DROP TRIGGER full')
  // The failed attempt must leave no second copy behind, and the attached file must still be
  // there.
  assert.deepEqual(readdirSync(path.dirname(filePath)), ['4.jpg'])
  assert.match(await ask('deleteFile', filePath), /_trash/)
  // The file is in the trash already, so deleting it again gives no path and no error.
  assert.equal(await ask('deleteFile', filePath), undefined)
})

test('no request touches a file outside its folders', async () => {
  const outside = path.join(core.root, '别处.pdf')
  writeFileSync(outside, '别处')
  for (const action of ['archiveFile', 'removeFromWatch', 'openFile', 'parseFile', 'deleteFile'])
    await assert.rejects(ask(action, outside), /不在允许的目录范围内$/)
  for (const action of ['renameArchive', 'savePendingFileState'])
    await assert.rejects(ask(action, { filePath: outside }), /不在允许的目录范围内$/)
  // This action answers null for a file outside its folders, where the others reject.
  assert.equal(await ask('quarantineFromWatch', outside), null)
  assert.deepEqual([existsSync(outside), core.opened], [true, []])
})
