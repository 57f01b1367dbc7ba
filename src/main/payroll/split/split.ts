/** Divides the month's declaration and tax file between the regular and the school-hired staff. */

import { basename } from 'node:path'
import { sumMoney } from '../../../shared/money.ts'
import { assertUnitMayBookSchoolHire } from '../../../shared/payroll/outputs/voucher-figures.ts'
import { rangeIsExactlyMonth } from '../../../shared/payroll/sources/source-periods.ts'
import {
  type ParsedSalaryWorkbook,
  type ParsedSocialSecurityFile,
  type ParsedTaxFile,
  receivedFileName,
} from '../../../shared/payroll/sources/sources.ts'
import { findTaxLeftOut } from '../../../shared/payroll/sources/tax-lines.ts'
import { buildSocialDeclarationSplit } from '../../../shared/payroll/split/declaration-split.ts'
import {
  describePartialDeclaration,
  warnOfMissingUnitShare,
} from '../../../shared/payroll/split/incomplete-declaration.ts'
import {
  insuranceBasisOfWorkbook,
  type PersonalInsuranceBasis,
} from '../../../shared/payroll/split/insurance-basis.ts'
import { buildTaxPersonnelScope } from '../../../shared/payroll/split/tax-scope.ts'
import { monthBefore, periodOfKey } from '../../../shared/periods.ts'
import { messageOf } from '../../../shared/text.ts'
import { getDatabaseSync } from '../../app/database/index.ts'
import { readUnitSettings } from '../../app/settings/index.ts'
import { isOwnCopy } from '../sources/index.ts'
import { loadInsuranceBasisForMonth } from './basis.ts'
import { readSocialDeclarationWorkbook } from './declaration-file.ts'
import { loadSchoolHireLedger } from './school-hire-ledger.ts'
import { readCurrentTaxCopy } from './tax-copy.ts'

/**
 * `none` has no text here, because the caller returns before it looks one up.
 */
const TAX_COPY_REFUSALS = {
  unclear: '本期个税依据不唯一，请重新预处理后核对',
  changed: '本期个税依据副本已变化，请重新预处理',
  'changed-while-read': '读取期间个税依据已变化，请重新核对',
}

/**
 * Writes its results onto `tax` and `socialTarget`, or throws why the month does not add up.
 * `salary` is given only where the workbook, not the tables, says what the regular staff pay.
 */
export async function splitSocialAndTaxForPeriod(
  periodKey: string,
  socialPath?: string,
  tax?: ParsedTaxFile,
  salary?: ParsedSalaryWorkbook,
  socialTarget?: ParsedSocialSecurityFile,
) {
  // A salary workbook alone gives nothing to divide.
  if (!socialPath && !tax) return
  const basis = salary
    ? insuranceBasisOfWorkbook(salary)
    : await loadInsuranceBasisForMonth(periodKey)
  // Tax is matched with the salary of the month before, so a 2025-03 file is held against 2025-02.
  // The declaration below is held against its own month.
  const personnelScope = tax && scopeOfTaxFile(tax, basis, monthBefore(periodKey))
  // This has to be known before the declaration is split, which takes it as an input. Without a
  // tax file it is 0.
  const schoolHireTax = sumMoney(personnelScope?.school.map(({ taxAmount }) => taxAmount) ?? [])
  const split = socialPath
    ? await splitDeclaration(socialPath, periodKey, basis, schoolHireTax)
    : undefined
  // Checked before the results are written, so a unit that may not book school hires gets an error
  // and unchanged files.
  if (split?.schoolHire)
    assertUnitMayBookSchoolHire(readUnitSettings(getDatabaseSync()), split.schoolHire)

  // Everything that can throw is done by now, so the two targets are never left half updated.
  // Without a declaration `split` is undefined, and assigning that changes nothing.
  if (tax) Object.assign(tax, { schoolHireTax, personnelScope })
  if (socialTarget) Object.assign(socialTarget, split)
}

/** The month's current tax file with its personnel scope; nothing when the month has none. */
export async function reloadCurrentTaxSource(
  periodKey: string,
): Promise<ParsedTaxFile | undefined> {
  const tax = await readCurrentTaxCopy(periodOfKey(periodKey))
  if (tax === 'none') return undefined
  if (typeof tax === 'string') throw new Error(TAX_COPY_REFUSALS[tax])
  // No declaration is passed, so only the scope and the school-hired tax are worked out and put
  // onto `tax`.
  await splitSocialAndTaxForPeriod(periodKey, undefined, tax)
  return tax
}

function scopeOfTaxFile(tax: ParsedTaxFile, basis: PersonalInsuranceBasis, salaryMonth: string) {
  // Gives a message when some tax is left out, and that message becomes the error.
  const leftOut = findTaxLeftOut(tax, tax.furtherLists, basis.idCards, salaryMonth)
  if (leftOut) throw new Error(leftOut)
  // Every range in the file has to be exactly the salary month; a longer range that merely
  // contains it is refused.
  if (!tax.periods.every((range) => rangeIsExactlyMonth(range, salaryMonth)))
    throw new Error(`个税所属期与${salaryMonth}校聘工资不一致`)
  return buildTaxPersonnelScope(tax, basis.idCards, salaryMonth, loadSchoolHireLedger(salaryMonth))
}

async function splitDeclaration(
  filePath: string,
  periodKey: string,
  basis: PersonalInsuranceBasis,
  tax: number,
): Promise<ParsedSocialSecurityFile> {
  const { rows } = await readSocialDeclarationWorkbook(filePath)
  // Undefined means that the unit has no school-hired staff, an empty list that the month has no
  // records. The split treats both as no rows, but the error below tells them apart.
  const schoolRows = loadSchoolHireLedger(periodKey)?.rows
  const fileName = receivedFileName(basename(filePath))
  try {
    const split = {
      ...buildSocialDeclarationSplit(rows, periodKey, basis, schoolRows ?? [], tax),
      warnings: warnOfMissingUnitShare(rows, periodKey, fileName),
    }
    // With no school-hired insurance but some school-hired tax, the part is built here so that the
    // tax is not lost: a tax of 35 gives zero insurance and `tax: 35`.
    if (split.schoolHire || !tax) return split
    // A copy, so that a later change to one of the two item lists does not reach the other.
    const regularByItem = { ...split.byItem }
    return { ...split, schoolHire: { regularByItem, byItem: {}, personal: 0, employer: 0, tax } }
  } catch (cause) {
    // The reason for the failure comes first, followed by hints on what to do, one per line.
    const reasons = [messageOf(cause)]
    if (schoolRows?.length === 0)
      reasons.push(
        `${periodKey}校聘保险台账未保存，不能使用${monthBefore(periodKey)}工资中的保险金额替代本期依据。本月有校聘人员参保的，请先在“校聘工资”中录入或导入${periodKey}的工资，再重试。`,
      )
    // The hint asks for a file to be moved out, which makes sense for a file that was handed in
    // but not for a copy we keep ourselves.
    if (!isOwnCopy(filePath)) reasons.push(describePartialDeclaration(fileName))
    throw new Error(reasons.join('\n'), { cause })
  }
}
