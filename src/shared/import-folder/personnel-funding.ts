/** The amount columns of the personnel funding check table, in the order of the portal's plan. */
export type FundingKey =
  | 'baseSalary'
  | 'allowance'
  | 'performance'
  | 'rentSubsidy'
  | 'pension'
  | 'medical'
  | 'otherInsurance'
  | 'annuity'
  | 'housingFund'
  | 'contractTeacher'
  | 'survivorSubsidy'
  | 'retiredRentSubsidy'

export interface FundingTableUnitRow {
  budgetCode?: string
  unitName: string
  amounts: Partial<Record<FundingKey, number>>
}

export interface PersonnelExpensePlanPrefill {
  ok: boolean
  /** Where the table lies now; absent when none was found. */
  filePath?: string
  fileName?: string
  rows: FundingTableUnitRow[]
  message: string
}
