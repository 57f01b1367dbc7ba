/** What a finished preprocess tells of the month. Any warning keeps the page from generating. */

import { formatMoneyZh as money, sumMoney } from '../../../shared/money.ts'
import { checkPersonalInsuranceAgainstSources } from '../../../shared/payroll/month/insurance-cross-check.ts'
import {
  type MonthlyPayrollWorkflowResult,
  type MonthSources,
  PREPROCESS_WORKFLOW_NAME,
} from '../../../shared/payroll/month/month.ts'
import { listWorkbookFaults, whosePayDiffers } from '../../../shared/payroll/month/pay-causes.ts'
import { declaredTotal } from '../../../shared/payroll/outputs/month-figures.ts'
import type {
  ParsedSalaryWorkbook,
  ParsedSocialSecurityFile,
  ParsedTaxFile,
} from '../../../shared/payroll/sources/sources.ts'
import { taxScopeWarnings } from '../../../shared/payroll/split/tax-scope.ts'
import {
  comparisonWarningGroups,
  formatComparisonSummary,
  formatComparisonWarning,
} from '../../../shared/payroll/write-back/table-comparison.ts'
import type {
  SalaryWriteBackPlan,
  SalaryWriteBackTotals,
} from '../../../shared/payroll/write-back/write-back.ts'
import {
  ACTIVE_SALARY_COMPARE_FIELDS,
  OTHER_SALARY_COMPARE_FIELDS,
} from '../../../shared/payroll/write-back/write-back-plan.ts'
import {
  appliedWriteBackSummary,
  summarizeWriteBackPlan,
} from '../../../shared/payroll/write-back/write-back-summary.ts'
import { workflowSuccessResult } from '../../../shared/worksheets/workflows.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { readMonthlyPayrollSettings } from '../../app/settings/index.ts'
import {
  buildActiveIdCardResolver,
  loadSalaryTablePeople,
  sumActiveInsurance,
} from '../tables/index.ts'
import {
  type ActualPayTotal,
  compareSalaryRowsWithTable,
  planWorkbookWriteBack,
} from '../write-back/index.ts'
import { refusedResult } from './sources.ts'

/**
 * The month's sources joined with what the preprocess did to the tables. It is put together only
 * after the write-back and the settling of totals, so the amounts here are those of the tables as
 * they stand now.
 */
interface Preprocessed extends MonthSources {
  plan: SalaryWriteBackPlan
  aliasesSaved: number
  active: SalaryWriteBackTotals
  survivor: ActualPayTotal
  retired: ActualPayTotal
}

/** A line that does not apply is false. */
type Lines = (string | false)[]

/**
 * Goes among the messages and not the warnings, so a missing declaration alone does not hold the
 * salary stage back. It serves the integrated and the workbook month; the third kind of month
 * exists only with a declaration.
 */
const NO_DECLARATION =
  '社保：未检测到社保文件，本次只生成工资阶段结果；补齐社保后重新点击工资报账即可生成最终结果，未补齐前不能月结'

/**
 * The order decides. An integrated month comes first, as a workbook given there is an attachment
 * and leaves month.workbook undefined. In workbook mode without a workbook the declaration alone
 * is enough, but a tax file alone is refused.
 */
export function describePreprocess(month: Preprocessed): MonthlyPayrollWorkflowResult {
  if (month.input.dataSourceMode === 'integrated') return describeIntegratedMonth(month)
  if (month.workbook) return describeWorkbookMonth(month, month.workbook)
  if (month.socialSecurity) return describeDeclarationOnly(month, month.socialSecurity)
  return refusedResult('社保每月必办，请先放入社保未申报汇总文件。')
}

/**
 * Here the tables are the authority, so no workbook goes into the insurance check and no pay
 * totals are compared. Only the insurance check can bring warnings.
 */
function describeIntegratedMonth(month: Preprocessed) {
  const { salary, socialSecurity, tax, active, survivor, retired } = month
  const local = sumActiveInsurance()
  const insurance = checkPersonalInsuranceAgainstSources(socialSecurity, undefined, local)
  const workbookRole = salary ? '仅作为附件、页数统计和辅助核对' : '未参与本次金额计算'
  const messages = [
    `权威来源：本地在职工资、退休工资、其他工资；工资表 Excel ${workbookRole}`,
    modeLine(month),
    recomputedLine(active),
    `其他工资 ${survivor.rowCount} 人：实发 ${money(survivor.actualPayTotal)}`,
    `退休工资 ${retired.rowCount} 人：实发 ${money(retired.actualPayTotal)}`,
    socialSecurity ? declarationLineWithTotal(socialSecurity) : NO_DECLARATION,
    housingFundLine(local.housing),
    tax ? writtenTaxLine(tax, active) : '个税：未检测到个税文件，本次不报个税',
    ...untaxedLines(month),
    ...insurance.messages,
  ]
  // People of all three tables; resultWithCounts then adds the rows of the files. With 100 active,
  // 5 survivors and 20 retired this is 125.
  const people = active.rowCount + survivor.rowCount + retired.rowCount
  return resultWithCounts(month, people, messages, insurance.warnings)
}

/**
 * Calls workflowSuccessResult directly and not through resultWithCounts, so the closing head
 * counts of the tables stay out of an answer that is only about the declaration and tax.
 */
function describeDeclarationOnly(month: Preprocessed, declaration: ParsedSocialSecurityFile) {
  const local = sumActiveInsurance()
  const insurance = checkPersonalInsuranceAgainstSources(declaration, undefined, local)
  const messages = [
    modeLine(month, '社保补齐处理'),
    declarationLineWithTotal(declaration),
    housingFundLine(local.housing),
    month.tax ? taxLine(month.tax) : '个税：未检测到个税文件，本次只处理五险一金',
    ...insurance.messages,
  ]
  // No salary people are counted here: 300 declaration rows and 80 tax rows give 380 affected
  // rows.
  const rows = sourceRowCount(month)
  return workflowSuccessResult(PREPROCESS_WORKFLOW_NAME, rows, messages, insurance.warnings)
}

/**
 * The comparison runs on the tables after the write-back, so what it still finds is what the
 * write-back could not settle or was not meant to.
 */
function describeWorkbookMonth(month: Preprocessed, workbook: ParsedSalaryWorkbook) {
  const { socialSecurity, tax, active } = month
  const { activePeople, survivorPeople } = workbook
  const { summary, comparisons } = compareAfterWriteBack(month, workbook)
  // The first comparison is that of the active staff, by the order of the sheets in
  // compareAfterWriteBack. Reordering them would make this count speak of survivors under the
  // wording for active staff.
  const [{ changed }] = comparisons
  const local = sumActiveInsurance()
  const insurance = checkPersonalInsuranceAgainstSources(socialSecurity, workbook, local)
  const [theirs, ours] = [workbook.active.实发工资合计, active.actualPayTotal]
  // Positive when the workbook pays more: 50,300 against 50,000 gives 300. Zero reads as agreement
  // in the messages, and any other value also becomes a warning.
  const difference = sumMoney([theirs, -ours])

  const messages = [
    modeLine(month),
    `工资表：在职 ${activePeople.length} 人，遗补 ${survivorPeople.length} 人`,
    ...comparisons.map(formatComparisonSummary),
    socialSecurity ? declarationLine(socialSecurity) : NO_DECLARATION,
    tax
      ? writtenTaxLine(tax, active)
      : '个税：未检测到个税文件，本次跳过个税扣款和补发工资；如本单位无个税或个税另行代收，可继续不提供个税文件',
    ...untaxedLines(month),
    summary.applied &&
      `工资表金额差异已自动回写 ${summary.syncableCount} 项，复核后${changed ? `仍有 ${changed} 人存在差异` : '在职工资已一致'}`,
    month.plan.identityReviews.length > 0 &&
      `身份核对：已人工确认 ${month.plan.identityReviews.length} 条姓名唯一匹配，已记住 ${month.aliasesSaved} 条身份匹配关系，本次未自动修改身份证号`,
    recomputedLine(active),
    `实发核对：工资表 ${money(theirs)} 与 在职工资 ${money(ours)} ${difference ? `差 ${money(difference)}` : '一致'}`,
    ...insurance.messages,
  ]
  // Unlike the messages, each line that remains here keeps the counts out and the page from
  // generating. The line on differences left after a write-back needs both an applied write-back
  // and a count above 0; the total is tested apart from it, as single rows can agree while the
  // sums do not.
  const warnings = [
    ...comparisons.flatMap(({ oneSided }) => oneSided),
    ...comparisons.filter(({ diffDetails }) => diffDetails.length).map(formatComparisonWarning),
    summary.applied &&
      changed > 0 &&
      '自动回写后工资表与在职工资仍有差异，请人工介入；本次不会自动生成报表',
    difference !== 0 &&
      `${whyPayDiffers(workbook)}工资表实发合计 ${money(theirs)} 与在职工资实发合计 ${money(ours)} 不一致（差 ${money(difference)}），请先排查后再生成报表`,
    ...insurance.warnings,
  ]
  // The people counted are those of the workbook, not of the tables, and the retired are not among
  // them.
  return {
    ...resultWithCounts(month, activePeople.length + survivorPeople.length, messages, warnings),
    monthlyPayrollWriteBack: summary,
    messageTooltips: comparisonWarningGroups(comparisons),
  }
}

/**
 * Gives the likely cause as a sentence to set before the warning, or an empty text when none is
 * found. The first fault of the workbook itself wins. The default is worked out only when that
 * list is empty, so the table and the resolver are loaded only then.
 */
function whyPayDiffers(workbook: ParsedSalaryWorkbook) {
  const [
    fault = whosePayDiffers(
      workbook,
      loadSalaryTablePeople('在职工资'),
      buildActiveIdCardResolver(),
    ),
  ] = listWorkbookFaults(workbook)
  return fault ? `${fault}。` : ''
}

/**
 * Plans the same workbook a second time, now against the updated tables: the new plan holds just
 * what is left over. The identity setting must be the one the first plan used, or people matched
 * by name then would show up as differences now.
 */
function compareAfterWriteBack({ input, plan }: Preprocessed, workbook: ParsedSalaryWorkbook) {
  const identity = { allowIdentityFallback: input.confirmIdentityFallback }
  const remaining = planWorkbookWriteBack(workbook, identity)
  // Active staff must stay first, for describeWorkbookMonth reads the first result as theirs.
  const sheets = [
    ['公办在职', workbook.activePeople, '在职工资', ACTIVE_SALARY_COMPARE_FIELDS],
    ['遗补', workbook.survivorPeople, '其他工资', OTHER_SALARY_COMPARE_FIELDS],
  ] as const
  // An empty first plan means nothing was written, so the summary is then built from the second
  // plan and marked as not applied, which drops the write-back lines.
  return {
    summary: plan.changes.length
      ? appliedWriteBackSummary(plan, remaining)
      : summarizeWriteBackPlan(remaining, { requiresConfirmation: false, applied: false }),
    comparisons: sheets.map(([sheet, people, table, fields]) =>
      compareSalaryRowsWithTable(sheet, people, table, fields, identity),
    ),
  }
}

/** The counts close a month's messages only when nothing is in doubt. */
function resultWithCounts(month: Preprocessed, people: number, messages: Lines, doubts: Lines) {
  // The false entries go first, so that the length counts real warnings: a list of false and one
  // text is one warning, and the three count lines stay out.
  const { active, survivor, retired } = month
  const warnings = doubts.filter((line) => line !== false)
  const counts = [
    `在职 ${active.rowCount} 人，应发 ${money(active.payableTotal)} 元，实发 ${money(active.actualPayTotal)} 元`,
    `遗补 ${survivor.rowCount} 人，实发 ${money(survivor.actualPayTotal)} 元`,
    `退休房补 ${retired.rowCount} 人，实发 ${money(retired.actualPayTotal)} 元`,
  ]
  return workflowSuccessResult(
    PREPROCESS_WORKFLOW_NAME,
    people + sourceRowCount(month),
    [...messages.filter((line) => line !== false), ...(warnings.length ? [] : counts)],
    warnings,
  )
}

/**
 * A file that was not given counts as 0 rows.
 */
function sourceRowCount({ socialSecurity, tax }: MonthSources) {
  return (socialSecurity?.rowCount ?? 0) + (tax?.rows.length ?? 0)
}

/**
 * The default is worked out from the month in the same call, so only the declaration-only month
 * has to name its mode. A declaration without a tax file reads “报账模式：工资+社保，不处理个税”.
 */
function modeLine(month: MonthSources, mode = month.socialSecurity ? '工资+社保' : '工资阶段结果') {
  return `报账模式：${mode}${month.tax ? '，包含个税扣款' : '，不处理个税'}`
}

function recomputedLine({ rowCount, payableTotal, actualPayTotal }: SalaryWriteBackTotals) {
  return `在职工资已按公式重算 ${rowCount} 人：应发合计 ${money(payableTotal)}，实发合计 ${money(actualPayTotal)}`
}

/**
 * Counts the distinct levy items, not the rows: 40 rows over 3 items read as 40 行 and 3 类.
 */
function declarationLine({ rowCount, byItem }: ParsedSocialSecurityFile) {
  return `社保：读取 ${rowCount} 行，按征收品目汇总 ${Object.keys(byItem).length} 类`
}

function declarationLineWithTotal(declaration: ParsedSocialSecurityFile) {
  return `${declarationLine(declaration)}，合计 ${money(declaredTotal(declaration))}`
}

/**
 * The amount comes from the active salary table and not from a source file, which is why the line
 * appears with or without a declaration.
 */
function housingFundLine(housingFund: number) {
  return `住房公积金：按在职工资当前公积金合计 ${money(housingFund)} 生成个人和单位公积金`
}

function taxLine({ rows, totalTax }: ParsedTaxFile) {
  return `个税：读取 ${rows.length} 人，总额 ${money(totalTax)}`
}

/**
 * The column name is read from the settings when the line is worded. With a personnel scope the
 * line tells the matched school staff and leaves out the missing count, which still reaches
 * taxScopeWarnings through untaxedLines.
 */
function writtenTaxLine(tax: ParsedTaxFile, { taxApplied, taxMissing }: SalaryWriteBackTotals) {
  const { taxField } = readMonthlyPayrollSettings(getDatabaseSync())
  const written = `${taxLine(tax)}，已写入在职工资「${taxField}」 ${taxApplied} 人`
  if (tax.personnelScope) return `${written}，匹配校聘 ${tax.personnelScope.school.length} 人`
  return taxMissing ? `${written}，库中缺失 ${taxMissing} 人` : written
}

/** On people whose tax is 0, for any other tax without an owner has stopped the month before. */
function untaxedLines({ tax, active }: Preprocessed): Lines {
  // Without a tax file this is 0 and its line drops out. Both callers put these lines among the
  // messages, so they do not block generating.
  const nameless = tax?.missingIdCards.length ?? 0
  return [
    nameless > 0 && `个税表有 ${nameless} 行缺少身份证号，需要人工核对`,
    ...taxScopeWarnings(tax, active.taxMissing),
  ]
}
