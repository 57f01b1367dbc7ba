/** What a school-hired insurance check says below its table. */

import { formatMoneyZh as money } from '../../../../shared/money.ts'
import type { TemporaryPayrollReconciliationReport as Report } from '../../../../shared/temp-payroll/reconciliation.ts'

/**
 * Puts the insurance groups first, then large medical, tax and the housing fund, then one line for
 * all adjustments together and one for each unclassified row. Empty lists add no line. A group
 * warns only if it does not match; adjustments and unclassified rows are warnings in any case.
 */
export function reconciliationLines(report: Report): { text: string; isWarning: boolean }[] {
  const { insurance, housing, adjustments, unclassified, largeMedical } = report
  const line = (text: string, isWarning = false) => ({ text, isWarning })
  return [
    ...insurance.groups.map(({ label, declared, active, temporary, difference, matched }) =>
      line(
        `${label}：申报 ${money(declared)}，在职 ${money(active)} ＋ 临时 ${money(temporary)}，差额 ${money(difference)}`,
        !matched,
      ),
    ),
    line(largeMedicalText(report), largeMedical.rateMatchesDeclaration === false),
    line(taxText(report)),
    line(
      `公积金：在职个人 ${money(housing.activePersonal)}，临时个人 ${money(housing.temporaryPersonal)}，临时单位 ${money(housing.temporaryEmployer)}。${housing.note}`,
    ),
    ...(adjustments.length
      ? [
          line(
            `申报文件另有 ${adjustments.length} 行本期外调整项（跨期、补缴或退费），需单独确认归属后才能进凭证。`,
            true,
          ),
        ]
      : []),
    ...unclassified.map(({ rowIndex, itemName }) =>
      line(`申报第 ${rowIndex} 行「${itemName}」认不出险种或缴费方，必须先确认归属。`, true),
    ),
  ]
}

function largeMedicalText({ largeMedical, ledgerAmounts }: Report) {
  const { source, rate, headcount, derivedAmount, declaredUnitPrice, rateMatchesDeclaration } =
    largeMedical
  const basis =
    source === 'derived'
      ? `临时侧按每人每月 ${money(rate)} 元 × ${headcount} 人推算，个人与单位各 ${money(derivedAmount)}`
      : '临时侧取工资表填报值'
  // A ledger note that is not empty replaces the computed basis. Without a declared unit price the
  // text ends here.
  const text = `大额医疗互助：${ledgerAmounts?.note || basis}`
  if (declaredUnitPrice === undefined) return text
  // Only an explicit false counts as a mismatch; an undefined comparison adds no words, just as it
  // raises no warning on the line.
  const mismatch = rateMatchesDeclaration === false ? '，与设置不一致，请先核实标准' : ''
  return `${text}；申报文件反算单价 ${money(declaredUnitPrice)} 元${mismatch}`
}

function taxText({ tax }: Report) {
  const { activePersonalTax: active, temporaryPersonalTax: temporary, note = '' } = tax
  const own = `临时${tax.temporaryPersonalTaxComplete === false ? '已填小计' : ''} ${money(temporary)}`
  // A total needs a numeric active amount: 100 and 20 give 120, and an active 0 still counts as
  // known. Otherwise the temporary amount stands alone.
  return typeof active === 'number'
    ? `个税：在职 ${money(active)} ＋ ${own} ＝ ${money(active + temporary)} （与个税申报文件比对）${note}`
    : `个税：在职金额待核实，${own}。${note}`
}
