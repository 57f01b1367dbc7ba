/*
 * Turns a finished preview into plain sheet descriptions, each with a name, column widths and rows
 * of cells. It reads the preview and computes nothing new except the totals, which come from the
 * same helper on both sheets that show them. Blockers of the history mark these totals as partial
 * but do not hide them. Within a sheet, the header, the widths and the cells are matched by
 * position alone, so a column has to be changed in all three.
 */
import { totalArrears } from './arrears.ts'
import type { InsuranceAssessmentPreview, InsuranceAssessmentRequest } from './types.ts'

/** The workbook that the user checks before the write, and from which arrears are settled by hand. */
export function buildAssessmentReviewSheets(
  preview: InsuranceAssessmentPreview,
  { employment, excludedIds }: InsuranceAssessmentRequest,
) {
  const findings = [...preview.blockers, ...preview.warnings]
  // The sheets on files and persons appear only if there is something to list, which manual mode
  // never has. The temporary sheet depends on the employment in the request, not on the employment
  // found for single people.
  return [
    overviewSheet(preview),
    arrearsSheet(preview),
    ...(preview.files.length ? [filesSheet(preview)] : []),
    ...(preview.persons.length ? [personsSheet(preview)] : []),
    detailsSheet(preview),
    {
      name: '待核查',
      widths: [100],
      rows: ['异常与限制', ...findings, '排除人员', ...excludedIds].map((text) => [text]),
    },
    ...(employment === 'temporary' ? [temporarySheet(preview)] : []),
  ]
}

function overviewSheet(preview: InsuranceAssessmentPreview) {
  // Only blockers of the history matter here. A blocker of the current month leaves the arrears
  // complete.
  const isPartial = preview.historyBlockers.length > 0
  // The totals cover just the people and months that could be compared, hence the different labels
  // when something was blocked.
  const { arrears, refund } = totalArrears(preview.arrearsSummary)
  const state = isPartial
    ? '待核查：历史补扣未完整计算，金额仅为部分参考，缺失人员不计为零'
    : '尚未写入工资数据库；历史补扣仅计算'
  return {
    name: '说明',
    widths: [32, 70],
    rows: [
      ['调整编号', preview.previewId],
      ['预览版本', preview.version],
      ['单位', preview.unitName],
      ['执行期', preview.executionMonth],
      ['状态', state],
      ['规则', 'V7 Double/Int两位；医疗依据来源证据及单位配置'],
      [isPartial ? '已识别补扣参考（非完整合计）' : '补扣总额', arrears],
      [isPartial ? '已识别应退参考（非完整合计）' : '应退总额', refund],
      ['办理方式', '由经办手动处理，不新增补发安排'],
    ],
  }
}

function arrearsSheet({ arrearsSummary, historyBlockers }: InsuranceAssessmentPreview) {
  const isPartial = historyBlockers.length > 0
  const { arrears, refund } = totalArrears(arrearsSummary)
  const caution =
    '历史补扣未完整计算；以下仅为已识别部分参考，不可作为完整办理依据；缺失人员不计为零'
  // The first column is widened for the long label of a partial total. The total row leaves the
  // net column empty and gives the two sides apart, as one net figure would hide refunds behind
  // arrears.
  return {
    name: '每人补扣汇总',
    widths: [isPartial ? 32 : 12, 22],
    rows: [
      ...(isPartial ? [['警示', caution]] : []),
      ['姓名', '证件号码', '个人净额', '补扣总额', '应退总额'],
      ...arrearsSummary.map((row) => [row.name, row.idCard, row.net, row.arrears, row.refund]),
      [isPartial ? '已识别部分参考（非完整合计）' : '合计', '', '', arrears, refund],
    ],
  }
}

function filesSheet({ files }: InsuranceAssessmentPreview) {
  return {
    name: '文件识别',
    widths: [60, 50, 80],
    rows: [
      ['文件', '识别险种', '待核查'],
      ...files.map(({ path, kinds, issues }) => [path, kinds.join('、'), inOneCell(issues)]),
    ],
  }
}

/**
 * Excluded people are listed too, with 是 in the last column and no findings, because they were
 * never checked.
 */
function personsSheet({ persons }: InsuranceAssessmentPreview) {
  return {
    name: '人员核查',
    widths: [12, 22, 10, 14, 30, 70, 10],
    rows: [
      ['姓名', '证件号码', '月份', '身份', '缺少险种', '待核查', '显式排除'],
      ...persons.map((check) => [
        ...[check.name, check.idCard, check.month, check.employment],
        ...[check.missingKinds.join('、'), inOneCell(check.issues), yesOrNo(check.excluded)],
      ]),
    ],
  }
}

/**
 * Holds the rows of the current month, of the history and of temporary staff together. The last
 * column tells history from the rest.
 */
function detailsSheet({ rows }: InsuranceAssessmentPreview) {
  const amounts = ['原已扣', '核定', '差额', '已安排后剩余']
  return {
    name: '逐项核对',
    widths: [12, 22, 10, 16, 12, 12, 12, 14, 20, 6],
    rows: [
      ['姓名', '证件号码', '月份', '险种', ...amounts, '批次', '历史'],
      ...rows.map((row) => [
        ...[row.name, row.idCard, row.month, row.field],
        ...[row.oldValue, row.newValue, row.difference, row.remaining],
        ...[row.batchCode, yesOrNo(row.historical)],
      ]),
    ],
  }
}

/**
 * Shows only the assessed amount. The old value and difference of temporary rows are fixed zeros,
 * not results.
 */
function temporarySheet({ rows }: InsuranceAssessmentPreview) {
  return {
    name: '临时人员单独核对',
    widths: [12, 22, 10, 16, 12],
    rows: [
      ['临时人员', '证件号码', '月份', '险种', '个人核定额'],
      ...rows.map((row) => [row.name, row.idCard, row.month, row.field, row.newValue]),
    ],
  }
}

/** Excel calls a file with a longer cell damaged. The sheet 待核查 has every issue in a row of its own. */
function inOneCell(issues: readonly string[]) {
  const text = issues.join('；')
  // The cut text and the ellipsis make 32,001 characters, which stays below Excel's limit of
  // 32,767 for a cell.
  return text.length > 32_000 ? `${text.slice(0, 32_000)}…` : text
}

function yesOrNo(isTrue: boolean) {
  return isTrue ? '是' : '否'
}
