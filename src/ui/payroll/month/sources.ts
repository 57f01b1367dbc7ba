/** What the page says of the files that the month is made from. */

import type { DataSourceMode } from '../../../shared/payroll/month/input.ts'
import type { ResolvedSources } from '../../../shared/payroll/sources/resolved-sources.ts'
import type { SourcePeriodInspection } from '../../../shared/payroll/sources/sources.ts'

/**
 * Salary is always listed, as it can come from local data without a file.
 */
export function processedItems({ social, tax }: ResolvedSources): string[] {
  return ['工资', ...(social.path ? ['社保'] : []), ...(tax.path ? ['个税'] : [])]
}

/**
 * An undefined mode reads as local. With both files found in workbook mode the tag is
 * “Excel：工资+社保+个税”.
 */
export function sourceTagText(mode: DataSourceMode | undefined, sources: ResolvedSources): string {
  return `${mode === 'salary-workbook' ? 'Excel' : '本地'}：${processedItems(sources).join('+')}`
}

export function sourceFileRows(
  mode: DataSourceMode | undefined,
  { salary, social, tax }: ResolvedSources,
) {
  // Each row keeps the source's own fields, such as its path, and adds the wording. The
  // declaration alone is required.
  const rows = [
    {
      ...salary,
      label: '工资表 Excel',
      isRequired: false,
      hint: salary.path
        ? '检测到工资表，本月按 Excel 兼容模式校准本地工资数据'
        : '未检测到工资表，本月按本地在职工资、退休工资、其他工资生成',
    },
    {
      ...social,
      label: '社保未申报汇总',
      isRequired: true,
      hint: social.path
        ? '社保每月必办，已纳入本次最终候选结果'
        : '社保每月必办；未补齐前只能生成阶段结果，不能月结',
    },
    { ...tax, label: '个税计算表', isRequired: false, hint: '未检测到时跳过个税扣款和补发工资' },
  ]
  // Cuts off the workbook row by its position, so the salary row has to stay first.
  return mode === 'integrated' ? rows.slice(1) : rows
}

export interface ScopeRow {
  item: string
  finding: string
  treatment: string
  /**
   * Set only on rows whose file is missing; the salary row never has it.
   */
  isSkipped?: boolean
}

/** What the scope box tells before anything runs. */
export function scopeRows(
  mode: DataSourceMode,
  { salary, social, tax }: ResolvedSources,
  inspection: SourcePeriodInspection,
): ScopeRow[] {
  // Both findings are prepared in advance but shown only where a file was found; an empty message
  // gives way to the standard words.
  const socialFinding = inspection.socialSecurity?.message || '已检测到社保未申报汇总'
  const taxFinding = inspection.tax?.message || '已检测到个税文件'
  return [
    salaryScopeRow(mode, !!salary.path),
    social.path
      ? { item: '社保', finding: socialFinding, treatment: '生成社保报账' }
      : { item: '社保', finding: '未检测到社保文件', treatment: '本次不报社保', isSkipped: true },
    tax.path
      ? { item: '个税', finding: taxFinding, treatment: '生成个税扣款' }
      : { item: '个税', finding: '未检测到个税文件', treatment: '本次不报个税', isSkipped: true },
  ]
}

function salaryScopeRow(mode: DataSourceMode, hasWorkbook: boolean): ScopeRow {
  // A workbook counts only in workbook mode. In integrated mode a detected one is passed over, and
  // the finding below names the mode as the reason instead of a missing file.
  if (mode === 'salary-workbook' && hasWorkbook)
    return {
      item: '工资',
      finding: '已检测到工资表 Excel，作为本月权威来源',
      treatment: '先校准本地工资数据，再生成工资报账',
    }
  const finding =
    mode === 'integrated'
      ? '本地数据模式：使用本地在职工资/退休工资/其他工资'
      : '未检测到工资表 Excel，使用本地在职工资/退休工资/其他工资'
  return { item: '工资', finding, treatment: '按本地工资数据生成工资报账' }
}
