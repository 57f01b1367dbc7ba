/*
 * Tests the rules that keep a developer's run within its own data: the choice of root, paths and
 * links below it, paths hidden in arguments, denied channels, network access, the prepared
 * database and the re-rooted instance. Most work on plain values, with Windows paths as mere text.
 * Only the link test and the database test touch the disk, in one shared temporary folder that is
 * removed at the end.
 */
import assert from 'node:assert/strict'
import { linkSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { after, test } from 'node:test'
import { Connection } from '../database/connection.ts'
import { checkPreparedCopyDatabase } from '../database/prepared-copy.ts'
import { isDeniedChannel } from './calls.ts'
import { assertPathBelongsTo, scanDevTree, validateDevDataRoot } from './data-root.ts'
import { devServerNetworkRules } from './network.ts'
import { scanArgumentPaths } from './paths-in-values.ts'
import { reRootInstance } from './re-root.ts'

const folder = mkdtempSync(path.join(tmpdir(), 'development-'))
after(() => rmSync(folder, { recursive: true }))

const LOCAL = 'C:\\Users\\lin\\AppData\\Local'
const ROOT = `${LOCAL}\\payroll-dev`

test('the development data root lies in a folder of its own', () => {
  // Forward slashes and the separator at the end are accepted and come back normalized.
  assert.equal(validateDevDataRoot(`${LOCAL}/payroll-dev/`, LOCAL, 'C:\\code'), ROOT)

  // The cases follow the order of the checks, since the first failing one decides the message. The
  // third entry replaces LOCALAPPDATA: 'D:\qinghe\xcjs\dev' lies outside the usual one and would
  // be refused for that before the overlap was looked at.
  const refused: [root: string, message: RegExp, localAppData?: string][] = [
    ['', /明确的本地绝对路径/],
    ['\\\\server\\share', /明确的本地绝对路径/],
    [`${LOCAL}\\..\\Local\\dev`, /明确的本地绝对路径/],
    [`${LOCAL}\\dev.`, /明确的本地绝对路径/],
    [`${LOCAL}\\dev:stream`, /明确的本地绝对路径/],
    [LOCAL, /LOCALAPPDATA 的独立子目录/],
    ['C:\\Users\\lin\\AppData\\LocalLow', /LOCALAPPDATA 的独立子目录/],
    ['D:\\qinghe\\xcjs\\dev', /不能与正式实例或源码目录重叠/, 'D:\\qinghe'],
    [`${LOCAL}\\source`, /不能与正式实例或源码目录重叠/],
    [`${LOCAL}\\OneDrive - 学校\\dev`, /云同步目录/],
  ]
  // The source folder is 'source\main', so the root 'source' is refused as its parent, not as
  // something inside it.
  for (const [root, message, localAppData = LOCAL] of refused)
    assert.throws(() => validateDevDataRoot(root, localAppData, `${LOCAL}\\source\\main`), message)
})

test('a path belongs to the root only when it lies below it', () => {
  // In capitals, because case must not decide whether a path belongs to the root.
  assertPathBelongsTo(ROOT, `${ROOT.toUpperCase()}\\xcjsdata\\a.xlsx`)
  for (const outside of [`${ROOT}2\\a.xlsx`, 'D:\\qinghe\\xcjs\\数据导入', '\\a.xlsx', '/etc/a'])
    assert.throws(() => assertPathBelongsTo(ROOT, outside), /独立数据目录以外/)
})

test('links below the root stop the start', () => {
  const root = path.join(folder, 'tree')
  mkdirSync(path.join(root, 'a', 'b'), { recursive: true })
  const file = path.join(root, 'a', 'b', 'file')
  writeFileSync(file, '')
  // The plain tree has to pass first, so that the failures below can only come from the links.
  scanDevTree(root)

  symlinkSync(folder, path.join(root, 'a', 'link'))
  assert.throws(() => scanDevTree(root), /存在链接、硬链接或路径别名/)
  // Removed before the next step, or the symbolic link would still cause the error expected of the
  // hard link.
  rmSync(path.join(root, 'a', 'link'))
  // The second name lies outside the tree, yet it raises the link count of the file inside to 2,
  // and that is what the scan notices.
  linkSync(file, path.join(folder, 'second name'))
  assert.throws(() => scanDevTree(root), /存在链接、硬链接或路径别名/)
})

test('paths are found in records, lists and JSON texts', () => {
  const found: string[] = []
  const json = JSON.stringify({ files: ['D:\\b', 'no path'] })
  // The path is found trimmed, JSON text is opened and searched, and '{broken' and the number are
  // passed over without an error.
  scanArgumentPaths([{ path: ' D:\\a ', json, text: '{broken', amount: 3 }, '/c'], (file) =>
    found.push(file),
  )
  assert.deepEqual(found, ['D:\\a', 'D:\\b', '/c'])

  // Accepts every path, so the errors below must come from the scanner itself.
  const check = () => {}
  assert.throws(() => scanArgumentPaths(['..\\..\\x'], check), /拒绝相对上级路径/)
  assert.throws(() => scanArgumentPaths('File:///D:/x', check), /不接受存储或传入 file URL/)
  // Wraps 'x' in 41 lists, one in another, which is deeper than the scanner goes.
  const nested = Array.from({ length: 41 }).reduce<unknown>((inner) => [inner], 'x')
  assert.throws(() => scanArgumentPaths(nested, check), /嵌套深度/)
})

test('requests with effects outside are denied', () => {
  const denied = ['sync:run', 'external-site-cred:set', 'app:open-path', 'worksheet:save-fields']
  // The first two are caught by their prefix, the others by their full name; comparing lists shows
  // which one slipped through.
  assert.deepEqual(denied.filter(isDeniedChannel), denied)
  assert.equal(isDeniedChannel('worksheet:list-records'), false)
})

test('pages reach the development server and nothing else', () => {
  const { allowsRequest, browserSwitches } = devServerNetworkRules('http://localhost:5173')
  assert.ok(allowsRequest('ws://localhost:5173/hot'))
  assert.ok(allowsRequest('safe-file:///a.png'))
  // The first address has the right host but the wrong port, so the host alone is not enough.
  for (const address of ['http://localhost:80/', 'https://qinghe.example/', 'file:///etc/passwd'])
    assert.equal(allowsRequest(address), false)
  assert.ok(browserSwitches.includes('--host-resolver-rules=MAP * ^NOTFOUND, EXCLUDE localhost'))
  // Without a development server not even localhost may be reached.
  assert.equal(devServerNetworkRules(undefined).allowsRequest('http://localhost:80/'), false)

  for (const address of [
    'http://192.168.1.5:5173',
    'ftp://localhost',
    'http://lin@localhost',
    'http://localhost:5173/page',
    'localhost',
  ])
    assert.throws(() => devServerNetworkRules(address), /本机回环来源/)
})

test('a prepared copy has no identity, no logins and no outside paths', () => {
  const db = new Connection(path.join(folder, 'copy.sqlite'))
  const check = () => checkPreparedCopyDatabase(db, ROOT)
  db.exec('CREATE TABLE app_settings (key TEXT PRIMARY KEY, value TEXT)')
  assert.throws(check, /缺少已准备的业务\/同步控制表/)
  db.exec(`
    CREATE TABLE sync_nodes (id TEXT);
    CREATE TABLE sync_local_state (key TEXT, value TEXT);
    CREATE TABLE sync_runtime_flags (key TEXT, value TEXT);
    CREATE TABLE 差旅 (内容 TEXT)`)

  // The faults come in the order in which the check looks for them, and each mend clears the way
  // to the next. The third needs no statement, because the flag has been absent from the start;
  // the two before it are simply found earlier.
  const steps: [fault: string, message: RegExp, mend: string][] = [
    [`INSERT INTO sync_nodes VALUES ('a')`, /仍包含正式同步身份/, 'DELETE FROM sync_nodes'],
    [
      `INSERT INTO sync_local_state VALUES ('a', 'b')`,
      /仍包含同步接收状态/,
      'DELETE FROM sync_local_state',
    ],
    ['', /未禁用同步采集/, `INSERT INTO sync_runtime_flags VALUES ('suppress_capture', '1')`],
    [
      `INSERT INTO app_settings VALUES ('external-site-cred.renshe', '{}')`,
      /仍包含外部连接或同步配置/,
      'DELETE FROM app_settings',
    ],
    [
      `INSERT INTO 差旅 VALUES ('{"file":"D:\\\\qinghe\\\\xcjs\\\\数据导入\\\\a.xlsx"}')`,
      /请在本机检查表：差旅$/,
      'DELETE FROM 差旅',
    ],
  ]
  for (const [fault, message, mend] of steps) {
    db.exec(fault)
    assert.throws(check, message)
    db.exec(mend)
  }
  // With every fault mended the same database passes, so none of the refusals came from something
  // else in it.
  check()
  // Closed before the folder is removed at the end, as Windows does not delete a file that is held
  // open.
  db.close()
})

test('every folder of the instance moves below the development root', () => {
  const business = 'D:\\qinghe\\xcjs2'
  const moved = reRootInstance(
    {
      id: 'copy2',
      displayName: '青禾工资报账系统2',
      isSecondary: true,
      businessRoot: business,
      dataRoot: `${business}\\xcjsdata`,
      installRoot: `${business}\\xinchoujisuan2`,
      businessImportRoot: `${business}\\数据导入2`,
      importFolder: `${business}\\数据导入2`,
      salaryOutputRoot: `${business}\\工资数据2`,
      dataOutputRoot: `${business}\\数据输出2`,
      legacySalaryOutputRoot: `${business}\\xcjsdata\\工资数据2`,
      tempRoot: `${business}\\xcjsdata\\temp`,
      userDataRoot: `${business}\\xcjsdata\\userData`,
      portalPartitionPrefix: 'integrated-portal2',
      shortcutSuffix: '2',
    },
    ROOT,
  )
  // Searches the whole result as text, so a folder left at its old place shows up whichever field
  // holds it.
  assert.ok(!JSON.stringify(moved).includes('xcjs2'))
  // A nested folder keeps its position relative to the business root; only the part before it is
  // exchanged.
  assert.equal(moved.legacySalaryOutputRoot, `${ROOT}\\xcjsdata\\工资数据2`)
  assert.equal(moved.displayName, `【开发模式 DEVELOPMENT】青禾工资报账系统2 | ${ROOT}\\xcjsdata`)
})
