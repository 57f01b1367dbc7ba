import { isSalaryWorksheetName } from '../../shared/worksheets/personnel.ts'
import type { WorksheetDefinition } from '../../shared/worksheets/worksheets.ts'
import { NO_VALUE } from './cells.ts'
import type { FieldText, RecordTexts } from './record-texts.ts'

/** Whose record it is, and what to tell of the person beside the table. */

export const TEACHER_WORKSHEET_ID = 'local-hr-detail'

export function isPersonWorksheet({ worksheetId, name }: WorksheetDefinition): boolean {
  return worksheetId === TEACHER_WORKSHEET_ID || name === '人事信息' || isSalaryWorksheetName(name)
}

interface RecordHeading {
  /** The last two characters of the name. */
  avatar: string
  name: string
  /** Absent when the worksheet has no such field. */
  idCard?: string
  unit?: string
}

export function recordHeading({ all, first }: RecordTexts): RecordHeading {
  const name = first('姓名')?.value || NO_VALUE
  const unit =
    all.find((field) => field.name === '单位全称' || field.name === '单位名称') ??
    all.find((field) => field.name.includes('单位') && !field.isNumber)
  return {
    avatar: name.slice(-2),
    name,
    idCard: first('身份证', '证件号')?.value,
    unit: unit?.value,
  }
}

export interface PersonCard {
  avatar: string
  name: string
  post: string
  idCard: string
  phone: string
  unit: string
  tags: string[]
  figures: FieldText[]
}

export function personCard(texts: RecordTexts): PersonCard {
  const { named, lookup } = texts
  const heading = recordHeading(texts)
  const onDuty = { 是: '在岗', 否: '不在岗' }[named('是否在岗')] ?? ''
  const status = lookup('人员状态', '是否在岗', '状态', '人员类别')
  return {
    avatar: heading.avatar,
    name: lookup('姓名', '人员姓名', '职工姓名') || heading.name,
    post: lookup('岗位职务', '岗位', '职务', '岗位名称'),
    idCard: lookup('身份证号码', '证件号码', '身份证号') || heading.idCard || NO_VALUE,
    phone: lookup('联系电话', '电话', '手机'),
    unit: lookup('单位全称', '单位名称', '单位') || heading.unit || '',
    tags: [
      named('性别'),
      onDuty,
      status === '是' || status === '否' ? '' : status,
      named('政治面貌'),
    ].filter(Boolean),
    figures: [
      { name: '职称', value: lookup('职称', '专业技术职务', '岗位等级') },
      { name: '时间', value: lookup('本县入编时间', '参加工作时间', '入编时间', '任职时间') },
      { name: '薪级', value: lookup('薪级', '工资薪级', '薪级等级') || named('总周课时数') },
    ],
  }
}

/** A part of a tab: fields, a remark, or the person's rows of another worksheet. */
interface PersonSection {
  title?: string
  fields?: FieldText[]
  text?: string
  /** Shown in one line below what stands above. */
  sums?: FieldText[]
  child?: { worksheetName: string; isTimeline?: boolean }
  /** Shown when there is nothing else. */
  empty?: string
}

interface PersonTab {
  key: string
  label: string
  sections: PersonSection[]
}

export function personTabs(
  { worksheetId, name }: WorksheetDefinition,
  texts: RecordTexts,
  updatedAt: string,
): PersonTab[] {
  const isSalary = isSalaryWorksheetName(name)
  const all: PersonTab = {
    key: 'all',
    label: '字段详情',
    sections: [
      { fields: [{ name: '最后更新时间', value: updatedAt }] },
      { title: isSalary ? '字段详情' : '完整字段', fields: texts.visible },
    ],
  }
  if (isSalary) return [all]
  return [...(worksheetId === TEACHER_WORKSHEET_ID ? teacherTabs(texts) : staffTabs(texts)), all]
}

function teacherTabs({ named, visibleNamed }: RecordTexts): PersonTab[] {
  const absence = ['不在岗原因', '不在岗起始时间', '不在岗现在何处']
  const lessons = named('总周课时数')
  const isClassTeacher = named('是否任班主任')
  return [
    {
      key: 'basic',
      label: '基本信息',
      sections: [
        {
          title: '基本信息',
          fields: visibleNamed(
            '民族',
            '籍贯',
            '政治面貌',
            '入党时间',
            '出生日期',
            '人员性质',
            '现住址',
            '联系电话',
          ),
        },
        {
          title: '入编与岗位',
          fields: visibleNamed(
            '本县入编时间',
            '岗位职务',
            '任命单位',
            '批复文号',
            '在现单位任现职时间',
            '是否在岗',
            '岗位',
            '总周课时数',
            '是否任班主任',
          ),
        },
        ...(absence.some(named)
          ? [
              {
                title: '不在岗信息',
                fields: absence.map((name) => ({ name, value: named(name) })),
              },
            ]
          : []),
        ...(named('备注') ? [{ title: '备注', text: named('备注') }] : []),
      ],
    },
    {
      key: 'edu',
      label: '学历职称',
      sections: [
        { title: '学历记录', child: { worksheetName: '教职工学历' }, empty: '暂无学历记录' },
        { title: '职称信息', fields: visibleNamed('职称', '职称学科', '职称获得时间') },
      ],
    },
    {
      key: 'cert',
      label: '教师资格',
      sections: [
        { title: '教师资格', child: { worksheetName: '教职工教师资格' }, empty: '无教师资格记录' },
      ],
    },
    {
      key: 'teach',
      label: '任教',
      sections: [
        { title: '任教信息', child: { worksheetName: '教职工任教信息' }, empty: '无任教记录' },
        ...(lessons
          ? [
              {
                sums: [
                  { name: '合计周课时', value: lessons },
                  ...(isClassTeacher ? [{ name: '班主任', value: isClassTeacher }] : []),
                ],
              },
            ]
          : []),
      ],
    },
    {
      key: 'career',
      label: '工作履历',
      sections: [
        {
          title: '工作履历',
          child: { worksheetName: '教职工工作履历', isTimeline: true },
          empty: '暂无工作履历',
        },
      ],
    },
  ]
}

const BASIC_WORDS = '单位 姓名 身份证 证件 性别 民族 出生 政治 电话 住址 地址 籍贯'.split(' ')
const EDUCATION_WORDS = '学历 学位 毕业 专业 院校 职称 学科'.split(' ')
const CAREER_WORDS =
  '岗位 职务 职级 薪级 工资 补贴 津贴 绩效 参加工作 入编 退休 调出 状态 备注 原因'.split(' ')

function staffTabs({ visibleContaining }: RecordTexts): PersonTab[] {
  const section = (title: string, words: string[]): PersonSection => ({
    title,
    fields: visibleContaining(...words),
    empty: '暂无可展示字段',
  })
  return [
    { key: 'basic', label: '基本信息', sections: [section('基本信息', BASIC_WORDS)] },
    { key: 'edu', label: '学历职称', sections: [section('学历职称', EDUCATION_WORDS)] },
    { key: 'career', label: '岗位薪酬', sections: [section('工作履历', CAREER_WORDS)] },
  ]
}
