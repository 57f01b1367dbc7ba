/*
 * Checks parsePageTip twice: against short samples with their expected result, and against the
 * guide files on disk. The samples fix the line rules, while the files need only be readable.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { test } from 'node:test'
import { type PageTip, parsePageTip } from './page-tip.ts'

/**
 * Undefined as the expected tip means that the text is refused as a whole. The first sample uses
 * \r\n, so it also covers the trimming of line ends.
 */
const cases: [what: string, text: string, tip: PageTip | undefined][] = [
  [
    'lines of a paragraph run together',
    '# 流程\r\n## 第一步\r\n打开\r\n文件',
    { title: '流程', items: [{ heading: '第一步', body: '打开文件' }] },
  ],
  [
    'blank lines part paragraphs, indents do not count',
    '  # 流程\n  ## 第一步\n  打开\n\n\n  文件\n',
    { title: '流程', items: [{ heading: '第一步', body: '打开\n文件' }] },
  ],
  [
    'text outside an item is left out, a later title counts',
    '前言\n# 旧\n## 甲\n## 乙\n- **内容**\n# 新\n结尾',
    {
      title: '新',
      items: [
        { heading: '甲', body: '' },
        { heading: '乙', body: '- **内容**' },
      ],
    },
  ],
  ['without a title', '## 甲\n内容', undefined],
  ['without an item', '# 流程\n内容', undefined],
]
for (const [what, text, tip] of cases)
  test(`guide: ${what}`, () => assert.deepEqual(parsePageTip(text), tip))

// Goes through the folder rather than the keys in guides.ts, so a newly added file is checked even
// before a page uses it. The file name is the failure message.
test('every guide that ships can be read', () => {
  const folder = new URL('../../../resources/page-tips/', import.meta.url)
  for (const file of readdirSync(folder))
    assert.ok(parsePageTip(readFileSync(new URL(file, folder), 'utf8')), file)
})
