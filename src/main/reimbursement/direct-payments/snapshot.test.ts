import assert from 'node:assert/strict'
import { existsSync } from 'node:fs'
import path from 'node:path'
import { after, test } from 'node:test'
import { startTestCore } from '../../../../tests/support/core.ts'
import { askReimbursement } from '../../../../tests/support/invoices.ts'

const core = await startTestCore({ now: '2025-03-14T09:05:00' })
await core.login()
after(() => core.stop())

const save = (payload: object) =>
  askReimbursement(core, 'integration:save-direct-payment-sync', payload)
const stored = async (list: string, columns: string) =>
  (await core.sql(`SELECT ${columns} FROM integrated_direct_payment_${list} ORDER BY id`)).map(
    Object.values,
  )
const file = (xml: string, fileName = '导出.xls') => ({
  fileName,
  base64: `data:text/xml;base64,${Buffer.from(xml).toString('base64')}`,
})
const cell = (text: string, attribute = '') =>
  `<Cell${attribute}><Data ss:Type="String">${text}</Data></Cell>`
const row = (...texts: string[]) => `<Row>${texts.map((text) => cell(text)).join('')}</Row>`
const workbook = (...rows: string[]) =>
  `<Workbook><Worksheet><Table/></Worksheet><Worksheet><Table>${rows.join('')}</Table></Worksheet></Workbook>`

test('exports are kept and read below their title', async () => {
  const entries = workbook(
    row('可用指标'),
    row('指标文号', '指标下达数', '已支付数', '可支付余额', '部门支出经济分类'),
    row('0012', '1,234.50', '12.5%', 'abc', '30201 办公费'),
    row('', ''),
    `<Row>${cell('甲&amp;乙&#10;丙')}${cell('7')}${cell('水费', ' ss:Index="5"')}</Row>`,
  )
  const notices = workbook(
    row('入账通知书编号', '支付(退款)金额', '打印次数'),
    row('T1', '-30', '2.9'),
  )
  const result = await save({
    entryFile: file(`\ufeff<?xml version="1.0"?>${entries}`, '../指标.xls'),
    noticeFile: file(notices),
  })
  assert.match(
    path.basename(result.entrySourceFilePath),
    /^直接支付录入_portal-sync-20250314-09\d{4}_\.\._指标\.xls$/,
  )
  assert.ok(existsSync(result.entrySourceFilePath))
  const columns = 'indicator_doc_no, indicator_amount, paid_amount, payable_balance'
  assert.deepEqual(await stored('entry', `${columns}, dept_economic_code, dept_economic_name`), [
    ['0012', 1234.5, 12.5, null, '30201', '办公费'],
    ['甲&乙 丙', 7, null, null, '', '水费'],
  ])
  assert.deepEqual(await stored('notice', 'sync_key, pay_refund_amount, print_count'), [
    ['notice:no:T1', -30, 2],
  ])
})

test('what a run does not bring goes stale, and of two with one id the later stays', async () => {
  const result = await save({
    entryRows: [
      { bgtId: 7, bgt_amt: 1 },
      { BGTID: '7', bgt_amt: 2, agency_code: '201', budget_unit_name: '一小' },
    ],
  })
  assert.deepEqual([result.entryCount, result.entryStaleCount, result.noticeStaleCount], [2, 2, 1])
  const rows = await stored('entry', 'sync_key, sync_status, indicator_amount, budget_unit')
  assert.deepEqual(rows.slice(2), [['entry:id:7', 'active', 2, '201 一小']])
})

test('a file that cannot be read changes neither table', async () => {
  const sound = workbook(row('摘要', '用途', '支付凭证号'), row('&e9;', '', 'P1'))
  const entities = Array.from(
    { length: 9 },
    (_, level) => `<!ENTITY e${level + 1} "${`&e${level};`.repeat(10)}">`,
  )
  const before = await stored('entry', '*')
  for (const xml of [
    'PK\u0003\u0004',
    '<html><body>请登录</body></html>',
    sound.slice(0, sound.indexOf('</Table>')),
    `<!DOCTYPE x [<!ENTITY e0 "ha">${entities.join('')}]>${sound}`,
    `<!DOCTYPE x [<!ENTITY e9 "${'h'.repeat(9000)}">]>${workbook(row('&e9;'.repeat(9000)))}`,
  ])
    await assert.rejects(
      save({ entryRows: [{ id: 8 }], noticeFile: file(xml) }),
      /导出\.xls 不是有效的一体化 Excel XML 文件/,
      xml.slice(0, 50),
    )
  await assert.rejects(save({ entryFile: { fileName: '空.xls' } }), /导出文件 空\.xls 内容为空/)
  assert.deepEqual(await stored('entry', '*'), before)
})
