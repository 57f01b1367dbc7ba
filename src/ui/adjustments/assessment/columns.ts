/*
 * Defines the columns of the assessment's review tables: recognised files, checked persons, rows
 * to be written, details and arrears. A column without text shows the row's member named by its
 * key; text takes its place where codes or lists have to become words. The label records are typed
 * by their unions, so a new kind or employment without a label fails to compile.
 */
import type { ActiveSalaryWriteDiffRow } from '../../../shared/adjustments/active-changes.ts'
import type {
  ArrearsSummaryRow,
  AssessmentDetailRow,
  AssessmentFileRecognition,
  AssessmentPersonCheck,
  Employment,
  InsuranceKind,
} from '../../../shared/adjustments/assessment/types.ts'
import { amountColumn, type ReviewColumn } from '../review-columns.ts'

const KIND_LABELS: Record<InsuranceKind, string> = {
  'pension-established': '机关事业养老',
  'pension-employee': '职工基本养老',
  annuity: '职业年金',
  medical: '基本医疗',
  unemployment: '失业',
  'major-medical': '大额医疗（来源单列）',
}

const EMPLOYMENT_LABELS: Record<Employment, string> = {
  established: '在编',
  employee: '正式工资人员',
  temporary: '临时人员（只核对）',
  unresolved: '待核查',
}

const NAME = { key: 'name', title: '姓名', width: 88 }
const MONTH = { key: 'month', title: '月份', width: 80 }
/** Takes the room that is left, so that in a wide window the amounts stay beside the name. */
const REST = { key: 'rest', title: '', width: 0, grows: true }

/**
 * The labels keep the order of kinds and are joined with 、, so medical and annuity give 基本医疗、职业年金.
 * An empty list joins to an empty string, for which whenNone steps in.
 */
export function kindsText(kinds: readonly InsuranceKind[], whenNone = '未识别'): string {
  return kinds.map((kind) => KIND_LABELS[kind]).join('、') || whenNone
}

export const FILE_COLUMNS: ReviewColumn<AssessmentFileRecognition>[] = [
  { key: 'path', title: '所选文件', width: 320, grows: true },
  { key: 'kinds', title: '内容识别险种', width: 270, text: ({ kinds }) => kindsText(kinds) },
  {
    key: 'issues',
    title: '文件待核查',
    width: 240,
    grows: true,
    text: (row) => row.issues.join('；'),
  },
]

export const PERSON_COLUMNS: ReviewColumn<AssessmentPersonCheck>[] = [
  NAME,
  MONTH,
  {
    key: 'employment',
    title: '人员身份',
    width: 136,
    text: (row) => EMPLOYMENT_LABELS[row.employment],
  },
  {
    key: 'missing',
    title: '缺少适用险种',
    width: 180,
    // Here an empty list is the good case, hence 无 in place of the default 未识别.
    text: (row) => kindsText(row.missingKinds, '无'),
  },
  {
    key: 'issues',
    title: '待核查／排除',
    width: 300,
    grows: true,
    // Exclusion hides the issues: an excluded person with two open issues shows 已显式排除 alone.
    text: ({ excluded, issues }) => (excluded ? '已显式排除' : issues.join('；')),
  },
]

export const WRITE_COLUMNS: ReviewColumn<ActiveSalaryWriteDiffRow>[] = [
  NAME,
  { key: 'idCard', title: '证件号码', width: 168 },
  { key: 'batchCode', title: '工资批次', width: 80 },
  { key: 'fieldName', title: '字段', width: 112 },
  amountColumn('oldValue', '原值'),
  amountColumn('newValue', '新值'),
  { key: 'reason', title: '说明', width: 180, grows: true },
]

export const DETAIL_COLUMNS: ReviewColumn<AssessmentDetailRow>[] = [
  NAME,
  MONTH,
  { key: 'field', title: '险种', width: 112 },
  { key: 'batchCode', title: '目标批次', width: 140 },
  amountColumn('oldValue', '原已扣'),
  amountColumn('newValue', '核定金额'),
  amountColumn('difference', '差额'),
  amountColumn('remaining', '本次剩余'),
  REST,
]

/**
 * With isPartial the headings call the arrears and refunds references instead of totals; the keys
 * and the amounts stay the same.
 */
export function arrearsColumns(isPartial: boolean): ReviewColumn<ArrearsSummaryRow>[] {
  return [
    NAME,
    amountColumn('net', '个人净额', 140),
    amountColumn('arrears', isPartial ? '已识别补扣参考' : '补扣总额', 140),
    amountColumn('refund', isPartial ? '已识别应退参考' : '应退总额', 140),
    REST,
  ]
}
