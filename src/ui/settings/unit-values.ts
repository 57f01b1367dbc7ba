import {
  DEFAULT_UNIT_SETTINGS,
  lockingTablesText,
  UNIT_PAYMENT_MEMBERS,
  type UnitSettings,
  type UnitSettingsLockState,
} from '../../shared/app/settings.ts'
import { readNumber } from '../../shared/numbers.ts'
import { toTrimmedText } from '../../shared/text.ts'

/** The rate is kept as it is typed. */
export type UnitValues = Omit<UnitSettings, 'largeMedicalMonthlyRate'> & {
  largeMedicalMonthlyRate: number | string
}

/** What the forms send as it stands; the core keeps the members that no form edits. */
const EDITED_MEMBERS = [
  'unitFullName',
  'unitImportCode',
  'schoolLevel',
  'functionCode',
  'retiredFunctionCode',
  'retiredFunctionName',
  ...UNIT_PAYMENT_MEMBERS,
  'hasTemporaryStaff',
] as const

export function blankUnitValues(): UnitValues {
  return { ...DEFAULT_UNIT_SETTINGS, salaryExportSaltypes: [] }
}

/** Fails with a sentence for the user when the form cannot be saved as it stands. */
export function unitPayload(values: UnitValues): Partial<UnitSettings> {
  return {
    ...Object.fromEntries(EDITED_MEMBERS.map((member) => [member, values[member]])),
    largeMedicalMonthlyRate: largeMedicalRate(values),
    ...(values.hasTemporaryStaff && designatedUnit(values)),
    salaryExportSaltypes: values.salaryExportSaltypes.map(
      ({ saltype_id, saltype_name, onlyFirstBatch }) => ({
        saltype_id,
        saltype_name,
        onlyFirstBatch: Boolean(onlyFirstBatch),
      }),
    ),
  }
}

export function largeMedicalRate({ largeMedicalMonthlyRate }: UnitValues): number {
  const text = toTrimmedText(largeMedicalMonthlyRate)
  const rate = text ? readNumber(text) : 0
  if (rate === undefined || rate < 0)
    throw new Error(`没有保存：工资设置里的“大额医疗每人每月”要填不小于 0 的数字，现在是“${text}”`)
  return rate
}

function designatedUnit(values: UnitValues) {
  const [name, code] = [values.schoolHireUnitName, values.schoolHireBudgetProjectCode].map(
    toTrimmedText,
  )
  if (name && !/^\d{21}$/.test(code))
    throw new Error('没有保存：单位信息里填了“校聘凭证单位”，“校聘预算项目编码”就要填 21 位数字')
  return { schoolHireUnitName: name, schoolHireBudgetProjectCode: code }
}

export function lockNotice(lock: UnitSettingsLockState): string {
  return `系统已有业务数据（${lockingTablesText(lock)}，共 ${lock.rowCount} 行），单位基础信息已锁定；预算项目编码和五险/个税/公积金缴存账户仍可修改。`
}
