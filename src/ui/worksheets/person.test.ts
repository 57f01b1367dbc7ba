import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { WorksheetValue } from '../../shared/worksheets/worksheets.ts'
import { personCard, personTabs, recordHeading } from './person.ts'
import { recordTexts } from './record-texts.ts'

function person(name: string, values: Record<string, WorksheetValue>, worksheetId = 'test') {
  const fields = Object.entries(values).map(([field, value]) => ({
    fieldId: field,
    name: field,
    controlType: typeof value === 'number' ? 6 : 2,
  }))
  const row = { id: 1, md_row_id: null, md_created_at: null, md_updated_at: null, ...values }
  const worksheet = { worksheetId, name, fields }
  const texts = recordTexts(worksheet, row)
  return { texts, card: personCard(texts), tabs: personTabs(worksheet, texts, '未记录') }
}

test('a person card says who it is, in whatever fields that stands', () => {
  const { card } = person('人事信息', {
    人员姓名: '欧阳文博',
    身份证号: '110101199001010019',
    工作单位: '清河小学',
    手机号码: '13900000000',
    性别: '男',
    是否在岗: '否',
    参加工作时间: '2012-09',
    薪级等级: null,
    总周课时数: 14,
  })
  assert.deepEqual(card, {
    avatar: '文博',
    name: '欧阳文博',
    post: '',
    idCard: '110101199001010019',
    phone: '13900000000',
    unit: '清河小学',
    tags: ['男', '不在岗'],
    figures: [
      { name: '职称', value: '' },
      { name: '时间', value: '2012-09' },
      { name: '薪级', value: '14' },
    ],
  })
})

test('amounts of a salary record are neither post nor grade', () => {
  const { card, tabs } = person('在职工资', { 姓名: '张三', 岗位工资: 2340, 薪级工资: 1800 })
  assert.equal(card.post, '')
  assert.equal(card.figures[2].value, '')
  assert.deepEqual(
    tabs.map(({ label }) => label),
    ['字段详情'],
  )
})

test('a record without a name still has a heading', () => {
  assert.deepEqual(recordHeading(person('学校对照表', { 学段: '小学' }).texts), {
    avatar: '—',
    name: '—',
    idCard: undefined,
    unit: undefined,
  })
})

test('the tabs of a teacher show only what there is to tell', () => {
  const values = { 姓名: '张三', 民族: '汉族', 总周课时数: 14, 不在岗原因: null }
  const titles = (changes: Record<string, WorksheetValue>) =>
    person('在编教职工基本信息', { ...values, ...changes }, 'local-hr-detail').tabs.map(
      ({ label, sections }) => `${label}：${sections.map(({ title }) => title ?? '').join('、')}`,
    )
  assert.deepEqual(titles({}), [
    '基本信息：基本信息、入编与岗位',
    '学历职称：学历记录、职称信息',
    '教师资格：教师资格',
    '任教：任教信息、',
    '工作履历：工作履历',
    '字段详情：、完整字段',
  ])
  assert.equal(
    titles({ 不在岗原因: '借调', 备注: '九月返校' })[0],
    '基本信息：基本信息、入编与岗位、不在岗信息、备注',
  )
})
