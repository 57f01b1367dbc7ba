import assert from 'node:assert/strict'
import { posix, win32 } from 'node:path'
import test from 'node:test'
import { buildInstancePaths, detectInstanceId, isPathInside, safeFileName } from './paths.ts'

test('the program folder and the program name tell the two installations apart', () => {
  const cases: [executable: string, program: string, id: string][] = [
    ['D:\\qinghe\\xcjs\\xinchoujisuan\\app.exe', '青禾工资报账系统', 'main'],
    ['D:\\qinghe\\xcjs2\\xinchoujisuan2\\app.exe', '青禾工资报账系统', 'copy2'],
    ['d:/QINGHE/XCJS2/app.exe', '', 'copy2'],
    ['E:\\xinchoujisuan\\实例2\\app.exe', '', 'copy2'],
    ['E:\\tools\\app.exe', '青禾工资报账系统2', 'copy2'],
    ['E:\\xcjs20\\app.exe', '青禾工资报账系统', 'main'],
    // A new version gets a folder of its own beside the old one.
    ['D:\\青禾工资报账系统2026\\app.exe', '', 'main'],
    ['D:\\工资系统2.1\\app.exe', '', 'main'],
    ['D:\\青禾工资报账系统20260301\\app.exe', '', 'main'],
    ['D:\\工资系统2\\app.exe', '', 'copy2'],
    ['D:\\工资系统2（幼儿园）\\app.exe', '', 'copy2'],
    ['D:\\工资系统2-2026\\app.exe', '', 'copy2'],
    ['D:\\青禾工资报账系统22026\\app.exe', '', 'copy2'],
  ]
  for (const [executable, program, id] of cases)
    assert.equal(detectInstanceId(executable, program), id, executable)
})

test('each installation has its own folders on drive D', () => {
  const second = buildInstancePaths('copy2')
  assert.equal(second.importFolder, 'D:\\qinghe\\xcjs2\\数据导入2')
  assert.equal(second.userDataRoot, 'D:\\qinghe\\xcjs2\\xcjsdata\\userData')
  assert.equal(second.legacySalaryOutputRoot, 'D:\\qinghe\\xcjs2\\xcjsdata\\工资数据')
  const main = buildInstancePaths('main')
  assert.equal(main.salaryOutputRoot, 'D:\\qinghe\\xcjs\\工资数据')
  assert.equal(main.installRoot, 'D:\\qinghe\\xcjs\\xinchoujisuan')
  assert.equal(buildInstancePaths('main', '/srv/d', posix).dataRoot, '/srv/d/qinghe/xcjs/xcjsdata')
})

test('a path is inside a folder only where it really leads', () => {
  const root = 'D:\\qinghe\\xcjs'
  const cases: [target: string, isInside: boolean][] = [
    [root, true],
    ['d:\\QINGHE\\xcjs\\工资数据\\a.xlsx', true],
    ['D:\\qinghe\\xcjs\\..foo', true],
    ['D:\\qinghe\\xcjs2', false],
    ['D:\\qinghe\\xcjs\\..\\xcjs2\\a.xlsx', false],
    ['D:\\qinghe', false],
    ['E:\\qinghe\\xcjs', false],
    ['', false],
  ]
  for (const [target, isInside] of cases)
    assert.equal(isPathInside(target, root, win32), isInside, target)
})

test('a name from outside becomes the bare name of a file', () => {
  const cases: [given: string, name: string][] = [
    ['工资表.xlsx', '工资表.xlsx'],
    ['..\\..\\工资表.xlsx', '工资表.xlsx'],
    ['/etc/工资表.xlsx', '工资表.xlsx'],
    ['3月?工资:"表".xlsx', '3月_工资__表_.xlsx'],
    ['NUL.xlsx', '_NUL.xlsx'],
    ['工资表. ', '工资表'],
    ['..', '未命名文件'],
  ]
  for (const [given, name] of cases) assert.equal(safeFileName(given), name, given)
})
