/*
 * Checks the HTML of printed sheets from the raw rows onwards: which role each row gets, how
 * merges and hidden columns turn into spans, where the body is cut, and how texts beside the list
 * run on. The sheets are rendered without profiles, and the rows are then reduced to short strings
 * that the tests compare.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import type { PrintableSheet } from '../../shared/print/jobs.ts'
import { renderPrintSheetHtml } from './sheet-html.ts'
import { type PrintSheetModel, reportSheetToPrintModel, salarySheetLook } from './sheet-model.ts'

/**
 * `look` is laid over the finished model, so it can replace widths, hidden columns and the row
 * limit. The paper given below has no effect without profiles; the limit of 25 rows comes from
 * `look` alone.
 */
function render(sheet: Omit<PrintableSheet, 'name'>, look: Partial<PrintSheetModel> = {}) {
  const model = { ...reportSheetToPrintModel({ name: '表', ...sheet }), ...look }
  return renderPrintSheetHtml(model, 'small', '表')
}

/** Each row as its role and its cells with their attributes. */
function rowsOf(html: string) {
  // Matches only rows without further attributes, which means sheets rendered without profiles.
  return [...html.matchAll(/<tr class="r-(\w+)">(.*?)<\/tr>/g)].map(
    ([, role, cells]) => `${role} ${cells.replace(/<td ?|"/g, '').replaceAll('</td>', '|')}`,
  )
}

test('rows get their roles and cells their kinds; a merge ends with the head', () => {
  const rows = [
    ['工资<b>表'],
    ['序号', '身份证号', '备注'],
    [1, '110101', ''],
    [2, '', '1.2.3'],
    ['合计', '', '-1,234.50'],
  ]
  // C2:C4 starts in the header, so it begins anew, empty, at the first body row and spans the two
  // rows left to it; the 1.2.3 beneath it is swallowed. The range that cannot be decoded is
  // dropped.
  assert.deepEqual(rowsOf(render({ rows, merges: ['A1:C1', 'C2:C4', '坏'] })), [
    'title class=title-txt colspan=3>工资&lt;b&gt;表|',
    'head >序号|class=id-card>身份证号|>备注|',
    'data class=num>1|class=id-card>110101|rowspan=2>|',
    'data class=num>2|class=id-card>|',
    'last >合计|class=id-card>|class=num>-1,234.50|',
  ])
})

test('the headers end at the first person, whatever number that row has', () => {
  // The identity number stands in the hidden column, yet it still marks the row as a person,
  // because the search looks at all cells of the model.
  const person = (number: number | string) => [number, '110101199001010011', '']
  const heads = (...rows: (string | number)[][]) =>
    rowsOf(
      render(
        { rows: [['工资表'], ['序号', '身份证号', ''], ...rows] },
        { hiddenCols: [false, true, false] },
      ),
    ).filter((row) => row.startsWith('head')).length
  assert.equal(heads(person(3), person(1), person(2)), 1)
  // The row under the header has neither number nor identity, so it counts as a second header row;
  // the person after it is known by the identity alone.
  assert.equal(heads(['', '', '应发'], person(''), person(1)), 2)
  assert.equal(heads(['', '', '应发'], [1, '', ''], person(2)), 2)
  assert.equal(heads([7, '', ''], person(1)), 1)

  // With neither 序号 nor 姓名 no header is found: the first row becomes the only header row, and
  // everything after it is body.
  const unnumbered = [['名单'], ['证件号码'], ['甲'], ['110101199001010011']]
  assert.deepEqual(
    rowsOf(render({ rows: unnumbered })).map((row) => row.split(' ')[0]),
    ['head', 'data', 'data', 'last'],
  )
})

for (const first of ['编号', '部门', '姓名'])
  test(`what stands above a list that begins with ${first} is a title`, () => {
    // The header is found by 姓 名, blanks ignored, and the list begins at the first row below it
    // with a name. The row with 元 has none and so stays in the head.
    const sheet = [
      ['澄阜县实验小学三月在职人员工资发放表', '', '', ''],
      ['预算单位编码', '440101', '', '单位：元'],
      [first, '姓 名', '身份证号', '实发'],
      ['', '', '', '元'],
      ['7', '甲', '', 10],
      ['8', '乙', '110101199001010038', 20],
    ]
    const rows = rowsOf(render({ rows: sheet }, salarySheetLook('a4')))
    assert.deepEqual(
      rows.map((row) => row.split(' ')[0]),
      ['title', 'title', 'head', 'head', 'data', 'last'],
    )
    assert.match(rows[0], /colspan=4>澄阜县/)
  })

test('a merge across the cut after 25 rows keeps the amounts in their columns', () => {
  // One header and 60 people make parts of 25, 25 and 10 rows, each with the header repeated: 26,
  // 26 and 11.
  const people = Array.from({ length: 60 }, (_, index) => [index + 1, '一组', 100])
  const sheet = { rows: [['序号', '组', '金额'], ...people], merges: ['B25:B28'] }
  const sections = render(sheet, salarySheetLook('small')).split('</section>\n').map(rowsOf)
  assert.deepEqual(
    sections.map((rows) => rows.length),
    [26, 26, 11],
  )
  // B25:B28 covers persons 24 to 27. The cut falls after person 25, so each part gets a span of
  // two, and only the first one shows the text.
  assert.equal(sections[0][24], 'data class=num>24|rowspan=2>一组|class=num>100|')
  assert.equal(sections[1][1], 'data class=num>26|rowspan=2>|class=num>100|')
})

test('hidden columns are left out, and the others stay in their places', () => {
  const rows = [
    ['序号', '账号', '姓名', '金额'],
    [1, '62', '', 0.1 + 0.2],
  ]
  const html = render(
    { rows, merges: ['A1:C1', 'B2:C2'] },
    { hiddenCols: [false, true, false, false] },
  )
  // A1:C1 spans two printed columns, since B is hidden. B2:C2 begins in the hidden column and is
  // ignored, so C2 keeps a cell of its own.
  assert.deepEqual(rowsOf(html), [
    'head colspan=2>序号|>金额|',
    'last class=num>1|>|class=num>0.3|',
  ])
  assert.equal(render({ rows }, { hiddenCols: [true, true, true, true] }), '')
})

test('a text above or below the list runs on over empty cells and widens no column', () => {
  // 25 columns of 30 px each.
  const row = (first: string | number, last: string | number = '') => [
    first,
    ...Array(23).fill(''),
    last,
  ]
  const list = [row('序 号'), row(1, 0.5), row('合计', 0.5)]
  // The unit in the last column has a filled neighbour, so it can widen only by pushing the date
  // to the left.
  const above = [
    row('  三月工资表', '单位：元'),
    ['单位：清河小学', ...Array(22).fill(''), '三月十日', '单位：元'],
  ]
  const below = [row('制表人：      审核人：'), row('财政拨款', 0.5)]
  const html = render({ rows: [...above, ...list, ...below] }, salarySheetLook('a4'))
  const rows = rowsOf(html).filter((text) => text.includes('runs-on'))
  // The spans of each row add up to 25. In the first, 单位：元 needs 4 × 19 + 3 = 79 px and so three
  // columns of 30 px; the title then takes all the 22 that remain.
  assert.deepEqual(rows, [
    'title class=title-txt runs-on to-right colspan=22>三月工资表|class=title-txt runs-on to-left colspan=3>单位：元|',
    'title class=runs-on to-right colspan=21>单位：清河小学|class=runs-on to-left colspan=2>三月十日|class=runs-on to-left colspan=2>单位：元|',
    'data class=runs-on to-right colspan=25><div class=spaced><span>制表人：</span><i data-blanks=      ></i><span>审核人：</span></div>|',
    'last class=runs-on to-right colspan=24>财政拨款|class=num>0.5|',
  ])
  const columnsOf = (text: string) => /<colgroup>.*<\/colgroup>/.exec(text)?.[0]
  // Equal column groups show that the long texts had no part in the widths.
  assert.equal(columnsOf(html), columnsOf(render({ rows: list }, salarySheetLook('a4'))))
})
