/*
 * Tests how field edits are merged and how they are saved to the definitions file and the database
 * table. All tests share one business, opened before any of them runs, and the `before` hook adds
 * the custom field Rate to 新房补. Several tests rely on that field being there and being the last
 * one, so an edit that succeeds in between would upset them. The two merge tests work on
 * worksheets made up in place and touch neither file nor table.
 */
import assert from 'node:assert/strict'
import { readFileSync } from 'node:fs'
import path from 'node:path'
import { after, before, test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import type { WorksheetDefinition, WorksheetField } from '../../../shared/worksheets/worksheets.ts'
import { getWorksheetByName } from '../definitions/index.ts'
import { mergeWorksheetFields } from './merge.ts'
import { applyWorksheetFieldEdits } from './save.ts'

const business = await openBusiness()
after(() => business.close())

const definitionsFile = path.join(
  business.shell.folders.resources,
  'docs',
  'data',
  'worksheets-retained.json',
)

const field = (values: Partial<WorksheetField>): WorksheetField => ({
  fieldId: '',
  name: '',
  ...values,
})

before(async () => {
  const { worksheetId, fields } = getWorksheetByName('新房补')
  await applyWorksheetFieldEdits(worksheetId, [...fields, field({ name: 'Rate', controlType: 6 })])
})

test('built-in fields keep what they are, custom ones take the edits', () => {
  const worksheet: WorksheetDefinition = {
    worksheetId: 'local-hr-information',
    name: '人事',
    fields: [
      field({ fieldId: 'a', name: '姓名', type: '文本框', hidden: true }),
      Object.assign(field({ fieldId: 'b', name: '级别', custom: true, options: ['一'] }), {
        importSource: '档案',
      }),
    ],
  }
  // Covers each way an edit can go: a custom field is renamed with its name trimmed, and a
  // built-in one changes only in visibility and order. An edit with an unknown id is dropped, and
  // edits without an id become new fields.
  const edited = [
    field({ fieldId: 'b', name: ' 等级 ', controlType: 6, displayOrder: 0 }),
    field({ fieldId: 'a', name: '名字', hidden: false, displayOrder: 1 }),
    field({ fieldId: 'gone', name: '别的' }),
    field({ name: '联系人', options: [' 甲 ', '甲', ''], displayOrder: 2 }),
    field({ name: '金额', controlType: 6, hidden: true }),
  ]
  // A fixed time makes the new ids predictable: the worksheet id without its hyphens, cut to 12
  // characters, gives `localhrinfor`, followed by this time and the index 0 or 1.
  const time = new Date(1_700_000_000_000)
  // The round trip through JSON drops properties that are undefined, such as the options of 金额,
  // which the strict comparison would otherwise count. 金额 has no order of its own and gets 3: two
  // stored fields plus its index 1.
  assert.deepEqual(JSON.parse(JSON.stringify(mergeWorksheetFields(worksheet, edited, time))), [
    {
      fieldId: 'a',
      name: '姓名',
      type: '文本框',
      controlType: 2,
      hidden: false,
      displayOrder: 1,
    },
    {
      fieldId: 'b',
      name: '等级',
      custom: true,
      options: ['一'],
      importSource: '档案',
      controlType: 6,
      type: '数值',
      desc: 'Double number',
      hidden: false,
      displayOrder: 0,
    },
    {
      fieldId: 'custom_localhrinfor_1700000000000_0',
      name: '联系人',
      controlType: 2,
      type: '文本框',
      desc: 'String text',
      options: ['甲'],
      custom: true,
      hidden: false,
      displayOrder: 2,
    },
    {
      fieldId: 'custom_localhrinfor_1700000000000_1',
      name: '金额',
      controlType: 6,
      type: '数值',
      desc: 'Double number',
      custom: true,
      hidden: true,
      displayOrder: 3,
    },
  ])
})

// The first merge gives the id `custom_a_0_0`. The second finds that prefix taken at the same time
// 0, moves on to 1 and gives `custom_a_1_0`.
test('fields added at the same time by the clock stay apart', () => {
  const worksheet: WorksheetDefinition = { worksheetId: 'a', name: '表', fields: [] }
  const time = new Date(0)
  const fields = mergeWorksheetFields(worksheet, [field({ name: '甲' })], time)
  const both = mergeWorksheetFields({ ...worksheet, fields }, [field({ name: '乙' })], time)
  assert.equal(new Set(both.map(({ fieldId }) => fieldId)).size, 2)
})

test('a new field is usable at once', () => {
  assert.equal(getWorksheetByName('新房补').fields.at(-1)?.name, 'Rate')
  // The text '12.50' comes back as the number 12.5, which shows that the new column was created
  // with a numeric type.
  business.db.exec(`INSERT INTO 新房补 ("Rate") VALUES ('12.50')`)
  assert.equal(business.db.get('SELECT "Rate" FROM 新房补')?.Rate, 12.5)
})

test('a name that cannot be a column of its own is refused before anything is written', async () => {
  const { worksheetId, fields } = getWorksheetByName('新房补')
  const stored = readFileSync(definitionsFile, 'utf8')
  // Rate is free again among the fields after this rename, but the table still has its column. The
  // new field `rate` therefore passes the check for duplicates and must be refused because of the
  // table.
  const renamed = fields.map((other) =>
    other.name === 'Rate' ? { ...other, name: '费率' } : other,
  )
  const cases: [fields: WorksheetField[], message: RegExp][] = [
    [[field({ name: ' ' })], /^字段名称不能为空$/],
    [[field({ name: '联系人' }), field({ name: '联 系 人' })], /^字段名称重复：联 系 人$/],
    [[field({ name: 'rate' })], /^字段名称重复：rate$/],
    [
      [...renamed, field({ name: 'rate' })],
      /^字段名称 rate 与表中原有的列 Rate 只有字母大小写不同/,
    ],
    [[field({ name: 'ID号' })], /^字段名称 ID号 与系统字段保留字冲突，请换一个名称$/],
    [[field({ name: '备注\ud842' })], /含有不完整的字符/],
    [[field({ name: 'MD_x' })], /保留字冲突/],
    [[field({ name: 'rowid' })], /保留字冲突/],
    [[field({ name: 'Sync_UID' })], /保留字冲突/],
  ]
  for (const [edited, message] of cases)
    await assert.rejects(applyWorksheetFieldEdits(worksheetId, edited), ({ message: text }) =>
      message.test(text),
    )
  await assert.rejects(applyWorksheetFieldEdits('none', []), { message: '未找到工作表：none' })
  // The file is compared as text after all the refusals, so even a rewrite with other formatting
  // would fail here.
  assert.equal(readFileSync(definitionsFile, 'utf8'), stored)
})

test('when the columns cannot be committed, the fields stay as they were', async (t) => {
  const { worksheetId, fields } = getWorksheetByName('新房补')
  // Bound before the mock takes its place, so that the mock can pass statements on without calling
  // itself.
  const exec = business.db.exec.bind(business.db)
  t.mock.method(business.db, 'exec', (sql: string) => {
    // Only COMMIT fails; whatever comes before it really runs, so the failure arrives at the last
    // possible moment.
    if (sql === 'COMMIT') throw new Error('database or disk is full')
    exec(sql)
  })
  const edited = [...fields, field({ name: '补充' })]
  await assert.rejects(applyWorksheetFieldEdits(worksheetId, edited), /disk is full/)
  // The definitions in memory are checked here and those in the file below, since either could run
  // ahead of the database.
  assert.deepEqual(getWorksheetByName('新房补').fields, fields)
  assert.ok(!readFileSync(definitionsFile, 'utf8').includes('补充'))
})
