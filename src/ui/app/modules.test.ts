import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { Permission } from '../../shared/permissions.ts'
import { APP_MODULES, visibleModules, worksheetsOfModule } from './modules.ts'

const roles: [role: string, permissions: Permission[], tabs: string][] = [
  [
    'system administrator',
    ['system.admin'],
    '一体化系统 工资数据 工资业务 报账业务 统计分析 人事管理',
  ],
  ['reimbursement administrator', ['reimbursement.view', 'portal.access'], '一体化系统 报账业务'],
  [
    'viewer',
    ['core.read', 'payroll.view', 'reimbursement.view'],
    '工资数据 工资业务 报账业务 统计分析 人事管理',
  ],
  ['nobody', [], ''],
]
for (const [role, permissions, tabs] of roles)
  test(`tabs of a ${role}`, () => {
    const session = { authenticated: true, roles: [], permissions }
    const labels = visibleModules(session).map(({ label }) => label)
    assert.equal(labels.join(' '), tabs)
    assert.deepEqual(visibleModules({ ...session, authenticated: false }), [])
  })

test('a module lists its worksheets in its own order, without missing ones', () => {
  const worksheet = (name: string) => ({
    name,
    worksheetId: name,
    fieldCount: 0,
    viewCount: 0,
    fields: [],
    views: [],
  })
  const summary = {
    tableCount: 3,
    fieldCount: 0,
    databasePath: '',
    worksheets: ['人事信息', '退休工资', '在职工资'].map(worksheet),
  }
  const salaries = APP_MODULES[1]
  assert.deepEqual(
    worksheetsOfModule(salaries, summary).map(({ name }) => name),
    ['在职工资', '退休工资'],
  )
  assert.deepEqual(worksheetsOfModule(salaries, undefined), [])
})
