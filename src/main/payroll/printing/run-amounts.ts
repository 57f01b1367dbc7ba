/** Nobody signs for other pay than what the month's vouchers, push and close hold. */

import { formatMoneyZh, sumMoney } from '../../../shared/money.ts'
import { applyTaxToParsedSalary } from '../../../shared/payroll/month/salary-summary.ts'
import {
  ACTIVE_SHEET_NAME,
  type SalaryWorkbookPerson,
  type SourceVersionKind,
  taxAmountsByIdCard,
} from '../../../shared/payroll/sources/sources.ts'
import { formatPeriodZh, type Period } from '../../../shared/periods.ts'
import type { PrintJobRequest } from '../../../shared/print/jobs.ts'
import { getDatabase } from '../../app/database/index.ts'
import { listRunsOfMonth } from '../runs/index.ts'
import {
  hashSourceFile,
  listMonthlyPayrollSourceVersions,
  parseSalaryWorkbook,
  parseTaxWorkbook,
} from '../sources/index.ts'
import { findSalaryWorkbook, findTaxWorkbook } from './documents.ts'

/**
 * Paths of the files that one side of the comparison is read from; `tax` is absent when that side
 * has no tax file.
 */
interface SalaryFiles {
  salary: string
  tax?: string
}

/**
 * The key is the label shown to the user, the value is the item's name in a person's `values`.
 */
const COMPARED = { 实发: '实发合计', 个税: '当月个人所得税' }
const SHOWN_DIFFERENCES = 5

/** Refuses the workbook's sheets while a valid run of the month has other amounts for somebody. */
export async function assertPaperMatchesRun(request: PrintJobRequest) {
  const salary = findSalaryWorkbook(request)
  const month = request.workbookMonth
  // Without a month or a salary workbook there is nothing to compare, and a request for the extra
  // sheets only is let through as well.
  if (!month || request.extraSheetsOnly || !salary) return
  const printed = { salary, tax: findTaxWorkbook(request) }
  const used = await findFilesOfRun(month)
  // Files with equal digests pass without being parsed. Printing also goes on when the run's own
  // files cannot be established.
  if (!used || (await haveSameContent(printed, used))) return

  // Only the run's side lets the net pay follow the tax. A workbook still showing 4,385.00 before
  // a tax of 15 therefore differs from the run's 4,370.00.
  const [onPaper, inRun] = [await readPeople(printed), await readPeople(used, true)]
  const only = request.onlySheetCandidates
  // Without a list of sheets both groups are compared. A list that names the active sheet selects
  // activePeople alone, any other list survivorPeople alone.
  const groups = (['activePeople', 'survivorPeople'] as const).filter(
    (group) => !only?.length || (group === 'activePeople') === only.includes(ACTIVE_SHEET_NAME),
  )
  const differences = groups.flatMap((group) => listDifferences(onPaper[group], inRun[group]))
  if (!differences.length) return
  // With seven differences five are spelled out and the message adds that 2 more exist; with five
  // or fewer this is not positive and the addition is dropped.
  const others = differences.length - SHOWN_DIFFERENCES
  const shown = differences.slice(0, SHOWN_DIFFERENCES).join('；')
  throw new Error(
    `工资表没有打印，它和${formatPeriodZh(month)}的报账记录不一致：${shown}${others > 0 ? `；还有 ${others} 处` : ''}。请重新点“工资报账”生成后再打印`,
  )
}

/** Our own copies of what the month's valid run was made from; nothing where one is missing. */
async function findFilesOfRun(period: Period): Promise<SalaryFiles | undefined> {
  const db = await getDatabase()
  const run = listRunsOfMonth(db, period).find((one) => !one.archivedAt && !one.isOutdated)
  // This also covers a month without a valid run, where `run` is undefined.
  if (run?.dataSourceMode !== 'salary-workbook') return undefined
  const versions = listMonthlyPayrollSourceVersions(db, period)
  const copyOf = async (kind: SourceVersionKind) => {
    const version = versions.find((one) => one.kind === kind && one.status === 'current')
    if (!version?.archivePath) return undefined
    // The copy is hashed again, so one that was changed since its registration counts as missing,
    // just like one that cannot be read.
    const copy = await hashSourceFile(version.archivePath).catch(() => undefined)
    return copy?.sha256 === version.sha256 ? version.archivePath : undefined
  }
  const [salary, tax] = [
    await copyOf('salary'),
    run.sourceTaxPath ? await copyOf('tax') : undefined,
  ]
  // A run that had a tax file needs both copies. With the salary copy alone its amounts would be
  // read without the tax, so the answer is undefined instead.
  return salary && (tax || !run.sourceTaxPath) ? { salary, tax } : undefined
}

async function haveSameContent(a: SalaryFiles, b: SalaryFiles) {
  const digestsOf = ({ salary, tax }: SalaryFiles) =>
    Promise.all([salary, tax].map(async (file) => file && (await hashSourceFile(file)).sha256))
  // The digests are joined as text in the order salary, tax. A missing tax file leaves an empty
  // piece, as in `abc,`, and so never equals a side that has one.
  return String(await digestsOf(a)) === String(await digestsOf(b))
}

/** On paper the tax file changes only the tax itself; in a run the net pay follows. */
async function readPeople({ salary, tax }: SalaryFiles, doesNetPayFollow = false) {
  const workbook = await parseSalaryWorkbook(salary)
  const taxes = taxAmountsByIdCard(tax ? await parseTaxWorkbook(tax) : undefined)
  if (doesNetPayFollow) return applyTaxToParsedSalary(workbook, taxes)
  const activePeople = workbook.activePeople.map((person) => {
    // Somebody whom the tax file does not list keeps the tax written in the workbook.
    const 当月个人所得税 = taxes[person.idCard] ?? person.values.当月个人所得税
    return { ...person, values: { ...person.values, 当月个人所得税 } }
  })
  return { ...workbook, activePeople }
}

function listDifferences(
  onPaper: readonly SalaryWorkbookPerson[],
  inRun: readonly SalaryWorkbookPerson[],
): string[] {
  // One ID card can have several rows; they are grouped here and summed below, so pay split
  // differently over rows is no difference.
  const sides = [onPaper, inRun].map((people) => Map.groupBy(people, ({ idCard }) => idCard))
  // People found on one side only are included. The paper comes last, so its spelling of a name
  // wins.
  const everybody = new Map([...inRun, ...onPaper].map(({ idCard, name }) => [idCard, name]))
  return [...everybody].flatMap(([idCard, name]) =>
    Object.entries(COMPARED).flatMap(([label, item]) => {
      const [paper, run] = sides.map((people) =>
        sumMoney((people.get(idCard) ?? []).map(({ values }) => values[item] ?? 0)),
      )
      // An empty list disappears in flatMap, which leaves only the texts of real differences. The
      // amounts are compared after sumMoney, not as single cells.
      if (paper === run) return []
      return `${name}的${label}，工资表是 ${formatMoneyZh(paper)}，报账是 ${formatMoneyZh(run)}`
    }),
  )
}
