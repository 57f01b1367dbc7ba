/*
 * Lays out a preview, its changed cells, the computed amounts and the blockers as four sheets of
 * plain rows with column widths. No amount is recalculated: each sheet shows what the caller hands
 * in, so those parts must belong to the same preview.
 */
import { payrollPeriodKey } from '../../periods.ts'
import type { ActiveSalaryWriteDiffRow } from '../active-changes.ts'
import type { AnnualAdjustmentPreview, AnnualAdjustmentSalaryRow } from './types.ts'

const ANNUAL_RULE_VERSION = 'annual-existing-04b5d71/session-v1'

/**
 * `reviewRows` are the cells that would change, and `salaryRows` the amounts computed for each
 * person.
 */
interface AnnualReview {
  preview: AnnualAdjustmentPreview
  includesHousing: boolean
  reviewRows: readonly ActiveSalaryWriteDiffRow[]
  salaryRows: readonly AnnualAdjustmentSalaryRow[]
  blockers: readonly string[]
  createdAt: Date
}

/** The workbook that the user checks before the write. */
export function buildAnnualReviewSheets(review: AnnualReview) {
  const { preview, reviewRows, salaryRows, blockers } = review
  // Header and cells are matched by position only, so a new column needs an entry in both. In the
  // last sheet a blocker belongs to no person and fills just the reason column.
  return [
    { name: '核对说明', widths: [16, 80], rows: describe(review) },
    {
      name: '逐项批次核对',
      widths: [12, 22, 16, 10, 12, 12, 12, 28],
      rows: [
        ['姓名', '身份证号', '工资字段', '工资批次', '原金额', '新金额', '差额', '原因'],
        ...reviewRows.map((row) => [
          ...[row.name, row.idCard, row.fieldName, row.batchCode],
          ...[row.oldValue, row.newValue, row.difference, row.reason],
        ]),
      ],
    },
    {
      name: '年度计算',
      widths: [12, 22],
      rows: [
        ['姓名', '身份证号', '新基数', '公积金', '养老', '年金', '医疗', '失业'],
        ...salaryRows.map((row) => [
          ...[row.name, row.idCard, row.socialBase, row.housing],
          ...[row.pension, row.annuity, row.medical, row.unemployment],
        ]),
      ],
    },
    {
      name: '待核查',
      widths: [12, 22, 16, 70],
      rows: [
        ['姓名', '身份证号', '字段', '原因'],
        ...preview.missing.map((entry) => [
          entry.name,
          entry.idCard,
          entry.fieldName,
          entry.reason,
        ]),
        ...blockers.map((blocker) => ['', '', '', blocker]),
      ],
    },
  ]
}

/**
 * Each row is a label and its value. For 写入限制 the blockers come first, joined into one text.
 * Without blockers it depends on whether there are rows to write. The creation time is in UTC.
 */
function describe({ preview, includesHousing, reviewRows, blockers, createdAt }: AnnualReview) {
  return [
    ['调整编号', preview.previewId],
    ['预览版本', preview.version],
    ['单位', preview.unitName],
    ['执行工资期', preview.executionPeriod ? payrollPeriodKey(preview.executionPeriod) : '未确定'],
    ['数据源', preview.dataSourceMode],
    ['规则版本', ANNUAL_RULE_VERSION],
    ['金额来源', '按年度参数计算，非社保正式核定金额'],
    ['包含公积金写入', includesHousing ? '是' : '否'],
    ['生成时间', createdAt.toISOString()],
    ['状态', '尚未写入工资数据库'],
    ['写入限制', blockers.join('；') || (reviewRows.length ? '核对后单独确认' : '无需写入')],
    ['说明', '本表不是补发指令；修改文件不会修改系统中的预览。重启后会话预览失效。'],
  ]
}
