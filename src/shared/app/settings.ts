import { normalizeAccount } from '../identity.ts'

/** A salary type of the portal, in the portal's own words. */
export interface SalaryExportType {
  saltype_id: string
  saltype_name: string
  onlyFirstBatch?: boolean
}

/** Who the unit is, under which codes it books, and whom it pays. */
export interface UnitSettings {
  unitFullName: string
  /** Written only by the reimbursement side. */
  unitShort?: string
  unitImportCode: string
  schoolLevel: string
  functionCode: string
  retiredFunctionCode: string
  retiredFunctionName: string
  budgetActiveCode: string
  budgetRetiredCode: string
  socialPayeeName: string
  socialPayeeBank: string
  socialPayeeAccount: string
  taxPayeeSameAsSocial: boolean
  taxPayeeName: string
  taxPayeeBank: string
  taxPayeeAccount: string
  housingPayeeName: string
  housingPayeeBank: string
  housingPayeeAccount: string
  salaryExportSaltypes: SalaryExportType[]
  hasTemporaryStaff: boolean
  /** Yuan for each person and month. */
  largeMedicalMonthlyRate: number
  /** The one unit whose school-hired staff have insurance and tax vouchers of their own. */
  schoolHireUnitName: string
  schoolHireBudgetProjectCode: string
  /** The last four digits of the unit's deposit account, as a report names it. */
  insuranceDepositAccountTail: string
}

export const DEFAULT_UNIT_SETTINGS: Readonly<UnitSettings> = {
  unitFullName: '',
  unitImportCode: '',
  schoolLevel: '小学教育',
  functionCode: '2050202',
  retiredFunctionCode: '2210202',
  retiredFunctionName: '退休提租补贴',
  budgetActiveCode: '',
  budgetRetiredCode: '',
  socialPayeeName: '',
  socialPayeeBank: '',
  socialPayeeAccount: '',
  taxPayeeSameAsSocial: true,
  taxPayeeName: '',
  taxPayeeBank: '',
  taxPayeeAccount: '',
  housingPayeeName: '',
  housingPayeeBank: '',
  housingPayeeAccount: '',
  salaryExportSaltypes: [
    { saltype_id: '2', saltype_name: '002事业' },
    { saltype_id: '5', saltype_name: '事业退休' },
  ],
  hasTemporaryStaff: false,
  largeMedicalMonthlyRate: 5,
  schoolHireUnitName: '',
  schoolHireBudgetProjectCode: '',
  insuranceDepositAccountTail: '',
}

/** From which budget projects the unit pays, and whom: no lock holds these. */
export const UNIT_PAYMENT_MEMBERS = [
  'budgetActiveCode',
  'budgetRetiredCode',
  'socialPayeeName',
  'socialPayeeBank',
  'socialPayeeAccount',
  'taxPayeeSameAsSocial',
  'taxPayeeName',
  'taxPayeeBank',
  'taxPayeeAccount',
  'housingPayeeName',
  'housingPayeeBank',
  'housingPayeeAccount',
] as const

export function withPlainAccounts(unit: UnitSettings): UnitSettings {
  return {
    ...unit,
    socialPayeeAccount: normalizeAccount(unit.socialPayeeAccount),
    taxPayeeAccount: normalizeAccount(unit.taxPayeeAccount),
    housingPayeeAccount: normalizeAccount(unit.housingPayeeAccount),
  }
}

/** Business rows fix who the unit is; `tables` names where they lie. */
export interface UnitSettingsLockState {
  locked: boolean
  rowCount: number
  tables: { name: string; rows: number }[]
}

/** 在职工资、退休工资、发票登记等 */
export function lockingTablesText({ tables }: UnitSettingsLockState): string {
  const names = tables.slice(0, 3).map(({ name }) => name)
  return names.join('、') + (tables.length > names.length ? '等' : '')
}

export interface MonthlyPayrollSettings {
  /** The salary column that takes the tax. */
  taxField: '补扣工资'
  /** Whether the unit's salary workbook or the portal's data is the source. */
  dataSourceMode: 'salary-workbook' | 'integrated'
  /** Yuan for each person and month; 0 when the unit has none. */
  remoteTownshipAllowance: number
}
