import assert from 'node:assert/strict'
import { test } from 'node:test'
import {
  type ImportNotice,
  importNotices,
  importToast,
  listedNotices,
  noticeDetail,
  noticeSummary,
  noticeText,
  noticeTitle,
  workflowNotice,
} from './notices.ts'

const imported: ImportNotice = {
  fileName: 'a.xlsx',
  worksheetName: '在职工资',
  ok: true,
  importedRows: 12,
  message: '',
  createdAt: '2025-03-01 08:00:00',
}
const failed: ImportNotice = {
  ...imported,
  worksheetName: undefined,
  ok: false,
  importedRows: 0,
  message: '没有找到表头',
}

test('the list shows failures first and 12 entries at most', () => {
  const notices = Array.from({ length: 30 }, (_, index) => ({
    ...(index === 7 || index === 20 ? failed : imported),
    fileName: `${index}`,
  }))
  assert.deepEqual(
    listedNotices(notices).map(({ fileName }) => Number(fileName)),
    [7, 20, 0, 1, 2, 3, 4, 5, 6, 8, 9, 10],
  )
})

test('a failure that was logged twice is told once, and a waiting file first', () => {
  const byImport = { ...failed, worksheetName: '人事信息', createdAt: '2025-03-01 07:59:59' }
  const waiting = { ...failed, fileName: '4月.xlsx', isWaiting: true } as const
  const another = { ...byImport, message: '缺少身份证号码' }
  const logs = [imported, failed, byImport, another]
  assert.deepEqual(importNotices({ logs, waiting: [waiting] }), [
    waiting,
    imported,
    failed,
    another,
  ])
})

test('a file that no worksheet takes is explained in Chinese', () => {
  const reason = 'closest worksheet 人事信息 matched 4 columns, below threshold'
  const message = `${reason}\n如果这是工资表`
  const [notice] = importNotices({ logs: [{ ...failed, message }] })
  assert.equal(
    noticeDetail(notice).text,
    `${reason}\n只有 4 列与最接近的“人事信息”相符，请核对列名\n如果这是工资表`,
  )
  assert.equal(noticeText(notice), '只有 4 列与最接近的“人事信息”相符，请核对列名')
})

const named: ImportNotice = { ...imported, warnings: ['请核对是否重复：张三', '没有改动：李四'] }

const toasts: [notice: ImportNotice, kind: string, text: string][] = [
  [imported, 'success', '导入成功：a.xlsx，12 行'],
  [{ ...imported, importedRows: 0 }, 'info', 'a.xlsx：已处理，但没有导入新的数据行'],
  [{ ...imported, importedRows: 0, message: '数据相同' }, 'info', 'a.xlsx：数据相同'],
  [named, 'warning', '已导入 12 行，请核对：a.xlsx\n请核对是否重复：张三\n没有改动：李四'],
  [failed, 'error', '导入失败：a.xlsx：没有找到表头'],
  [
    { ...failed, isWaiting: true, message: '正在月结' },
    'warning',
    '稍后自动导入：a.xlsx：正在月结',
  ],
]
for (const [notice, kind, text] of toasts)
  test(`toast ${text}`, () => {
    const toast = importToast(notice)
    assert.deepEqual([toast.kind, toast.text], [kind, text])
  })

test('an entry names where the file went and what became of it', () => {
  assert.equal(noticeTitle(imported), '在职工资 · a.xlsx')
  assert.equal(noticeText(imported), '导入 12 行')
  assert.equal(noticeSummary(imported), '已导入 12 行')
  assert.equal(noticeTitle(failed), '导入失败 · a.xlsx')
  assert.equal(noticeText({ ...failed, message: '' }), '导入失败')
  assert.deepEqual(noticeDetail(failed), {
    kind: 'error',
    title: '导入失败：a.xlsx',
    text: '没有找到表头',
  })
})

test('a workflow is noticed when it left something to do', () => {
  const clean = {
    ok: true,
    workflowKey: 'k',
    workflowName: '预处理',
    affectedRows: 3,
    messages: ['已处理'],
    warnings: [],
  }
  const warned = { ...clean, warnings: ['缺少 2 人', ''] }
  const now = '2025-03-01T08:00:00.000Z'
  assert.equal(workflowNotice(clean, now), undefined)
  assert.equal(
    workflowNotice(
      { ...warned, monthlyPayrollWriteBack: { requiresIdentityConfirmation: true } },
      now,
    ),
    undefined,
  )
  const notice = workflowNotice(warned, now)
  assert.ok(notice && !notice.ok)
  assert.deepEqual(noticeDetail(notice), {
    kind: 'warning',
    title: '预处理详情',
    text: '缺少 2 人\n已处理',
  })
})
