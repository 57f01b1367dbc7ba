import assert from 'node:assert/strict'
import { test } from 'node:test'
import { pickBudgetProjects } from './budget-codes/projects.ts'
import { matchAccountSet } from './common/units.ts'
import { filterAgencies } from './salary-export/agencies.ts'

test('the closest account set is chosen, wherever it stands', () => {
  const sets = [
    { id: 'empty', codes: ['-'], name: '' },
    { id: 'branch', codes: ['9440101'], name: '实验小学分校' },
    { id: 'own', codes: ['x', '440-101'], name: '实验 小学' },
  ]
  const cases: [code: string, name: string, id?: string][] = [
    ['440101', '实验小学分校', 'own'],
    ['09440101', '', 'branch'],
    ['7', '实验小学', 'own'],
    ['', '分校', 'branch'],
    ['7', '中学', undefined],
  ]
  for (const [unitImportCode, unitFullName, id] of cases)
    assert.equal(matchAccountSet(sets, { unitImportCode, unitFullName })?.id, id)
})

test('a project of the very name goes before a longer one', () => {
  const rows = [
    { code: '1', name: '事业人员工资（在职）' },
    { name: '退休提租补贴' },
    { code1: '2', codename: '事业人员 工资' },
    { in_code: '3', name: '退休人员提租补贴' },
  ]
  assert.partialDeepStrictEqual(pickBudgetProjects(rows), { activeCode: '2', retiredCode: '3' })
  assert.deepEqual(pickBudgetProjects([{ code: '9', name: '公用经费' }]), {
    ok: false,
    total: 1,
    availableNames: ['公用经费'],
    message: '未找到“事业人员工资”、“退休提租补贴”对应的预算项目',
  })
})

test('the export takes one agency or none', () => {
  const agencies = [
    { agency_id: '1', agency_code: '440101', agency_name: '甲小学' },
    { agency_id: '2', agency_code: '4401012', agency_name: '乙小学' },
  ]
  assert.deepEqual(filterAgencies(agencies, '440-1012', '甲小学'), [agencies[1]])
  assert.deepEqual(filterAgencies(agencies, '', '某县甲小学'), [agencies[0]])
  assert.throws(() => filterAgencies(agencies, '440101', ''), {
    message: '预算单位编码"440101"匹配到多个单位：440101 甲小学、4401012 乙小学',
  })
  assert.throws(
    () => filterAgencies(agencies, '', '中学'),
    /按"中学"过滤后没有匹配单位。\n可用单位：/,
  )
})
