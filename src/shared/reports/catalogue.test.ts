/*
 * Checks the reports end to end: plain rows go through `describeStaff`, then `buildStatReport`,
 * and the labels and counts are compared. The small cases cover how people are classified and
 * which rows appear. The last test feeds each cell back into `drillStaff` and expects as many
 * people as the cell shows.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { buildStatReport, STAT_REPORTS } from './catalogue.ts'
import { drillStaff } from './selection.ts'
import { describeStaff, type PersonnelRow } from './staff.ts'

/**
 * The index serves as `id` unless a row brings its own, since some filters select people by id.
 * The year is fixed at 2025, so ages and tenures don't move with the clock.
 */
const staffOf = (rows: PersonnelRow[], education: PersonnelRow[] = []) =>
  describeStaff(
    rows.map((row, id) => ({ id, ...row })),
    education,
    2025,
  )

/** The rows of a report that count somebody, as "label count". */
function counts(id: string, rows: PersonnelRow[], education?: PersonnelRow[]): string {
  return buildStatReport(id, staffOf(rows, education), '')
    .rows.filter(({ values }) => values.合计)
    .map(({ label, values }) => `${label} ${values.合计}`)
    .join(', ')
}

test('the basic table counts by category, level and profile', () => {
  const people = [
    { 性别: '男', 民族: '汉族', 政治面貌: '中共党员', 最高学历: '本科毕业', 职级: '专技10级' },
    { 性别: '女', 民族: '回族', 政治面貌: '群众', 最高学历: '全日制 本科', 职级: '专业技术十二级' },
    { 性别: '男', 民族: '汉', 政治面貌: '党员', 最高学历: '大专', 职级: '管理8级' },
  ]
  // 32 is one total, three categories and 10 + 13 + 5 levels; the rest row is gone because all
  // three people are classified.
  const { rows } = buildStatReport('gov-2-staff-basic', staffOf(people), '')
  assert.equal(rows.length, 32)
  assert.deepEqual(
    Object.entries(rows[0].values).filter(([, count]) => count),
    Object.entries({ 合计: 3, 女: 1, 少数民族: 1, 党员: 2, 本科: 2, 大专: 1 }),
  )
  assert.equal(
    counts('gov-2-staff-basic', people),
    '总计 3, 管理人员 1, 八级 1, 专业技术人员 2, 十级 1, 十二级 1',
  )
})

test('who stands in which row', () => {
  const each = (field: string, ...values: unknown[]) => values.map((value) => ({ [field]: value }))
  // Used two times below: one person in two rows adds 2 to the total but stands once among the
  // title groups.
  const twice = { 身份证号码: '1', 职称: '中学高级教师' }
  // In the first case 管理15级 counts as management though no level row reaches 15. In the tenure
  // case 5.5 lies between the whole-year ranges, and 2015.8 gives 10 years.
  const cases: [id: string, people: PersonnelRow[], counts: string][] = [
    ['gov-2-staff-basic', each('职级', '管理15级', ''), '总计 2, 管理人员 1, 其他/未识别 1'],
    [
      'gov-8-position',
      [{ 职级: '专业技术岗位', 职称: '中学高级教师' }],
      '总计 1, 专业技术人员 小计 1, 七级 1',
    ],
    ['gov-1201-skilled', each('职级', '技术工二级', '专技二级'), '总计 1, 二级 1'],
    [
      'gov-5-tech',
      [twice, twice, { 职称: '中级' }, { 职级: '专技' }],
      '总计 4, 中小学教师 1, 中级职称 1, 其他/未识别 1',
    ],
    [
      'gov-1208-senior-title',
      each('职称', '正高级教师', '副教授', '高级教师', '讲师', '高级工', '高级技师', '高级工程师'),
      '正高职称 1, 副高职称 3',
    ],
    [
      'gov-2-staff-basic',
      each('职称', '汽车驾驶高级工', '技师', '高级工艺美术师'),
      '总计 3, 专业技术人员 1, 七级 1, 工勤技能人员 2',
    ],
    [
      'by-post-level',
      each('职级', '', '', '', '管理8级', '专技10级', '专技十级'),
      '总计 6, 专技十级 2, 管理八级 1, （未填） 3',
    ],
    [
      'by-age',
      each('身份证号码', '999999199501010011', '999999640101001', '?'),
      '总计 3, 30及以下 1, 60以上 1, 出生日期未填 1',
    ],
    [
      'by-tenure',
      [{ 工龄: 5.5 }, { 参加工作时间: '2015.8' }, { 工龄: 0 }],
      '总计 3, 5年及以下 1, 6-10年 1',
    ],
  ]
  for (const [id, people, expected] of cases) assert.equal(counts(id, people), expected)

  // Getting 硕士 needs both steps: the numbers must match despite x and X, and the later, lower 大专
  // must not replace it.
  const education = [
    { 教职工身份证号: '1x', 学历: '硕士' },
    { 教职工身份证号: '1X', 学历: '大专' },
  ]
  assert.equal(counts('by-education', [{ 身份证号码: '1X' }], education), '总计 1, 硕士 1')
})

test('over untidy texts every cell drills to as many people as it shows', () => {
  // The unit name （未填） equals the label of the rest row, so only the filters can tell the two
  // apart.
  const staff = staffOf([
    { 性别: 'F', 最高学历: '大学本科（在职）', 出生日期: '不详', 民族: '汉回', 职级: '技术工二级' },
    { 性别: 'M', 最高学历: '博士', 出生日期: '1970', 政治面貌: '预备党员', 工龄: '多年' },
    { 性别: '女', 职称: '一级教师', 薪级: '二十', 乡镇工作年限: '12年', 单位名称: '（未填）' },
  ])
  assert.equal(STAT_REPORTS.length, 17)
  for (const { id } of STAT_REPORTS)
    for (const { filter, values, label } of buildStatReport(id, staff, '').rows)
      for (const [key, count] of Object.entries(values))
        assert.equal(drillStaff(staff, filter, '', key).totalRows, count, `${id} ${label} ${key}`)
})
