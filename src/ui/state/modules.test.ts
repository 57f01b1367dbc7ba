import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { AuthSession } from '../../shared/app/session.ts'
import { APP_MODULES, visibleModules, worksheetsOfModule } from './modules.ts'

test('without a login or a right there is no module', () => {
  const nobody: AuthSession = { authenticated: true, roles: [], permissions: [] }
  assert.deepEqual(visibleModules(nobody), [])
  const loggedOut: AuthSession = { ...nobody, authenticated: false, permissions: ['system.admin'] }
  assert.deepEqual(visibleModules(loggedOut), [])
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
