/*
 * Exercises login, remembered sessions and user setup through the requests of a started test core,
 * and looks into its data folder to see what was stored. Each test has a core of its own, released
 * when the test ends. Restarting that core is how the tests tell what outlasts the running
 * program.
 */
import assert from 'node:assert/strict'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import {
  startTestCore,
  type TestCore,
  type TestCoreOptions,
} from '../../../../tests/support/core.ts'

/**
 * Its presence on disk stands for "a login is remembered" in the tests below.
 */
const proofFile = (core: TestCore) => join(core.instance.userDataRoot, 'auth-remember.json')
/**
 * An unknown name and a wrong password must give the same words, so that the answer does not tell
 * which names exist.
 */
const wrong = { message: '用户名或密码错误' }

test('names forgive blanks and letter case, passwords forgive nothing', async () => {
  await using core = await startTestCore()
  const login = (username?: unknown, password?: unknown) =>
    core.request('auth:login', { username, password, remember: false })

  await assert.rejects(core.request('auth:login'), { message: '请输入用户名和密码' })
  await assert.rejects(login('  ', '246810'), { message: '请输入用户名和密码' })
  // The password is right but for the leading blank, which must count; in a name such blanks are
  // ignored.
  await assert.rejects(login('admin', ' 246810'), wrong)
  await assert.rejects(login('nobody', '246810'), wrong)
  assert.equal((await core.request('auth:get-session')).authenticated, false)

  const admin = await login(' Admin ', '246810')
  // The count is exact, so a permission added to or taken from admin has to be reflected here.
  assert.deepEqual([admin.username, admin.permissions.length], ['admin', 20])
  const viewer = await login('viewer', '246810')
  assert.deepEqual(viewer.permissions, ['core.read', 'payroll.view', 'reimbursement.view'])
})

test('a remembered login lasts until logout, a new password or a login that is not remembered', async () => {
  await using core = await startTestCore()
  // Leaves out the remember field on purpose: a login is remembered unless the request says
  // otherwise.
  const remember = (password = '246810') =>
    core.request('auth:login', { username: 'payroll', password })
  const usernameAfterRestart = async (options?: TestCoreOptions) => {
    await core.restart(options)
    return (await core.request('auth:get-session')).username
  }

  await remember()
  // Neither the user name nor the password may be readable in the stored proof.
  assert.doesNotMatch(readFileSync(proofFile(core), 'utf8'), /payroll|246810/)
  assert.equal(await usernameAfterRestart(), 'payroll')
  // The proof is tied to the password's hash, so a start with another password ends the remembered
  // login.
  assert.equal(await usernameAfterRestart({ password: '135790' }), undefined)

  await remember('135790')
  await core.logout()
  assert.equal(existsSync(proofFile(core)), false)
  assert.equal(await usernameAfterRestart(), undefined)

  await remember('135790')
  // A login that is not remembered must also remove the proof left by the previous user, or the
  // next start would bring that user back.
  await core.login('viewer')
  assert.equal(existsSync(proofFile(core)), false)
})

test('without secure storage nothing is remembered', async () => {
  await using core = await startTestCore({ secureStorage: false })
  await core.request('auth:login', { username: 'admin', password: '246810', remember: true })
  assert.equal(existsSync(proofFile(core)), false)
})

test('the first start makes a password, shows it once and stores only a hash', async () => {
  await using core = await startTestCore({ password: '' })
  const [box] = core.shown
  assert.equal(core.shown.length, 1)
  assert.ok(box.kind === 'message' && box.isPrinted)
  // The generated number is padded to six digits, 42 becoming 000042, so this pattern finds it
  // even when it is small.
  const [password] = box.message.match(/\d{6}/) ?? []
  assert.ok(password)
  assert.doesNotMatch(await core.log(), new RegExp(password))
  // Searching with the quotes catches a password stored as a plain JSON value, and not the same
  // digits occurring by chance within a hash.
  const settings = readFileSync(join(core.instance.userDataRoot, 'access.json'), 'utf8')
  assert.doesNotMatch(settings, new RegExp(`"${password}"`))

  await core.restart()
  // Still one box after the restart: the stored hash is used again, and the password shown the
  // first time goes on working.
  assert.equal(core.shown.length, 1)
  const session = await core.request('auth:login', { username: 'admin', password })
  assert.equal(session.authenticated, true)
})

test('configured users take the place of the built-in ones', async () => {
  // The first user has roles in one string, split at the semicolon, and one of them is unknown: it
  // stays listed but adds no permission. The second has no role at all and is refused despite the
  // right password.
  const users = [
    { username: 'Li', password: ' p 1', name: '李四', roles: 'payroll-viewer; nobody' },
    { username: 'nameless', password: 'x', roles: [] },
  ]
  await using core = await startTestCore({
    password: '',
    env: { XINCHOU_AUTH_USERS: JSON.stringify(users) },
  })
  assert.deepEqual(core.shown, [])
  // The name is matched without regard to case, but the session returns it as configured.
  assert.deepEqual(await core.request('auth:login', { username: 'li', password: ' p 1' }), {
    authenticated: true,
    username: 'Li',
    displayName: '李四',
    roles: ['payroll-viewer', 'nobody'],
    permissions: ['core.read', 'payroll.view'],
  })
  await assert.rejects(core.request('auth:login', { username: 'nameless', password: 'x' }), wrong)
  await assert.rejects(core.request('auth:login', { username: 'admin', password: 'x' }), wrong)
})
