/** Turns a run's import files into the steps of a push. */

import type { PushTarget } from '../../../../shared/payroll/runs/push.ts'
import type {
  BackpayPushFile,
  PushFilePayload,
} from '../../../../shared/payroll/runs/push-files.ts'
import type { MonthlyPayrollRun } from '../../../../shared/payroll/runs/runs.ts'
import { payrollPeriodKey } from '../../../../shared/periods.ts'
import type { PortalPushItem } from '../../../../shared/portal/push-items.ts'
import { salaryApi } from '../../../bridge.ts'
import { callInBackground, chooseDeed, showToast } from '../../../kit/index.ts'
import { pushLoggerAppend } from '../../../portal/index.ts'
import { kilobytes } from './push-hand-off.ts'

/** In the order in which they are pushed. */
const BUILDERS = {
  voucher: buildVoucherPushStep,
  salary: buildSalaryPushSteps,
  insurance: buildInsurancePushStep,
}

/**
 * The hint sums the item up in a few words, such as 保险 12 条. buildPushSteps parts the two into
 * parallel lists.
 */
interface Step {
  item: PortalPushItem
  hint: string
}

export function runPushLabel(run: MonthlyPayrollRun): string {
  return `${payrollPeriodKey(run)} ${run.unitFullName}`
}

/**
 * Salary is spread over four files, and one of them is enough. The other targets have a single
 * import path each.
 */
export function hasPushFiles(run: MonthlyPayrollRun, target: PushTarget): boolean {
  if (target !== 'salary') return Boolean(run[`${target}ImportPath`])
  return Boolean(
    run.salaryImportPath ||
      run.payrollBackpayPath ||
      run.retiredSalaryImportPath ||
      run.retiredBackpayPath,
  )
}

/** Nothing when the user closes a question. */
export async function buildPushSteps(run: MonthlyPayrollRun, targets: readonly PushTarget[]) {
  const items: PortalPushItem[] = []
  const hints: string[] = []
  // Walks BUILDERS and not `targets`, so the order stays voucher, salary, insurance however the
  // caller lists them.
  for (const pushTarget of Object.keys(BUILDERS) as PushTarget[]) {
    if (!targets.includes(pushTarget)) continue
    const steps = await BUILDERS[pushTarget](run, runPushLabel(run))
    // Undefined means that a question was closed, and it drops the steps already built too. An
    // empty list merely adds nothing.
    if (!steps) return undefined
    for (const { item, hint } of steps) {
      // The builders leave the run and target out of their items; they are added here, in one
      // place for all three.
      items.push({ ...item, runId: run.id, pushTarget })
      hints.push(hint)
    }
  }
  return { items, hints }
}

async function buildVoucherPushStep(run: MonthlyPayrollRun, label: string): Promise<Step[]> {
  const file = await salaryApi.readVoucherXlsx(run.voucherImportPath ?? '')
  if (!file.ok) throw new Error(`读取凭证 xlsx 失败：${file.reason}`)
  // A failure here is only logged. `unit` is then undefined and the import code empty, while the
  // step still carries the unit name of the run.
  const unit = await callInBackground(salaryApi.getUnitSettings).catch((error) =>
    console.warn('读取单位设置失败，凭证推送继续使用历史记录单位名称校验账套', error),
  )
  const item: PortalPushItem = {
    kind: 'voucher',
    label,
    fileBase64: file.base64,
    fileName: file.fileName,
    targetUnitFullName: run.unitFullName,
    targetUnitImportCode: unit?.unitImportCode.trim() ?? '',
  }
  return [{ item, hint: `凭证 ${kilobytes(file.size)}` }]
}

async function buildInsurancePushStep(run: MonthlyPayrollRun, label: string): Promise<Step[]> {
  const file = await salaryApi.parseInsuranceImportXlsx(run.insuranceImportPath ?? '')
  if (!file.ok) throw new Error(`解析保险 xlsx 失败：${file.reason}`)
  const { records } = file
  // A file without records gives no step and no hint, which is not a failure.
  return records.length
    ? [{ item: { kind: 'insurance', label, records }, hint: `保险 ${records.length} 条` }]
    : []
}

async function buildSalaryPushSteps(
  run: MonthlyPayrollRun,
  label: string,
): Promise<Step[] | undefined> {
  // Asks for the files once, and a second time when the user leaves back pay out. Files and
  // warnings then both come from the second answer, so the first must not be used any further.
  const prepared = await salaryApi.prepareMonthlyPayrollSalaryPush(run.id)
  // Without a doubt, back pay goes along unasked. The answer has three values: undefined stops the
  // whole push and has to be told from false, which only leaves back pay out.
  const isBackpayWanted = !prepared.backpayDoubt || (await askAboutBackpay(prepared.backpayDoubt))
  if (isBackpayWanted === undefined) return undefined
  const { salaryFiles, retiredSalaryFiles, backpayFiles, warnings } = isBackpayWanted
    ? prepared
    : await salaryApi.prepareMonthlyPayrollSalaryPush(run.id, true)

  function warn(text: string) {
    showToast('warning', text)
    pushLoggerAppend(`【工资推送】${label}：${text}`)
  }

  // A single salary file keeps the plain run label, and its hint gives the size. With two, both
  // carry their salary type, and the hints give row counts, so that they can be told apart.
  // Retired files are named by type even when alone, and take batch 001 when they bring no code.
  function changeStep(file: PushFilePayload, fileKind: 'salary' | 'retired-salary'): Step {
    const isRetired = fileKind === 'retired-salary'
    const word = isRetired ? '退休房补变动' : '工资导入'
    const isNamed = isRetired || salaryFiles.length > 1
    return {
      item: {
        ...uploadOf(file, isNamed ? `${label}（${word} ${file.salaryType}）` : label),
        mode: 'salary',
        fileKind,
        month: String(run.month),
        batchCode: isRetired ? file.batchCode || '001' : file.batchCode,
      },
      hint: isNamed
        ? `${word}-${file.salaryType} ${file.rowCount} 行`
        : `${word} ${kilobytes(file.size)}`,
    }
  }

  function backpaySteps(file: BackpayPushFile): Step[] {
    const { kind, salaryType, rowKeys, blockedReason } = file
    const word = kind === 'backpay' ? '补发工资' : '退休补发'
    // A blocked file becomes a warning and an empty list, which flatMap drops below, so the
    // remaining files still go.
    if (blockedReason) {
      // The box at the end names the people.
      warn(`${word}（${salaryType}）未自动上传：${blockedReason.split('\n')[0]}`)
      return []
    }
    // Counts the files of the same kind, blocked ones included: with one of two blocked, the other
    // still carries its salary type.
    const isNamed =
      kind === 'retired-backpay' || backpayFiles.filter((other) => other.kind === kind).length > 1
    const upload = uploadOf(file, isNamed ? `${label}（${word} ${salaryType}）` : label)
    return [
      {
        item: { ...upload, mode: 'backpay', fileKind: kind, batchCode: '001', rowKeys },
        hint: `${word}-${salaryType} ${file.rowCount} 行 ${kilobytes(file.size)}`,
      },
    ]
  }

  // The warnings are shown even when no file is left to push.
  warnings.forEach(warn)
  return [
    ...salaryFiles.map((file) => changeStep(file, 'salary')),
    ...retiredSalaryFiles.map((file) => changeStep(file, 'retired-salary')),
    ...backpayFiles.flatMap(backpaySteps),
  ]
}

/**
 * The deed sends back pay along and the cancel button leaves it out. Closing the question is a
 * third answer, which the caller checks for.
 */
function askAboutBackpay(message: string) {
  const title = '补发可能已经上传'
  return chooseDeed({ title, message, deed: '上传补发', cancel: '不传补发' })
}

/**
 * The part that wage and back pay uploads share; the callers add mode, file kind and batch. `as
 * const` keeps `kind` a literal type, as a union of push items needs it.
 */
function uploadOf({ base64, fileName, size, salaryType }: PushFilePayload, label: string) {
  return {
    kind: 'salary-system-import',
    label,
    fileBase64: base64,
    fileName,
    fileSize: size,
    salaryType,
  } as const
}
