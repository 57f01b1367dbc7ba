import type { SourceVersionKind } from '../payroll/sources/sources.ts'

/** What became of one file that lay in the watched import folder. */
export interface ImportWatcherLogEntry {
  fileName: string
  /** Absent when the import failed. */
  worksheetName?: string
  ok: boolean
  /** Not imported yet: the file stays in the folder and is tried again on its own. */
  isWaiting?: true
  importedRows: number
  message: string
  /** The people to look at after an import, the gravest first. */
  warnings?: readonly string[]
  batchId?: number
  createdAt: string
}

export interface ImportWatcherStatus {
  folderPath: string
  templateFolderPath: string
  running: boolean
  /** Newest first. */
  logs: ImportWatcherLogEntry[]
  /** Files that are tried again later and that `logs` does not tell of; newest first. */
  waiting?: ImportWatcherLogEntry[]
  monthlyPayroll: MonthlySourceDetection
  annualAdjustment: AnnualAdjustmentSourceDetection
}

/** The newest source file of each kind that lies in the folder, and what they suffice for. */
export interface MonthlySourceDetection {
  mode:
    | 'salary-social-tax'
    | 'salary-social'
    | 'salary-tax'
    | 'salary-only'
    | 'social-tax'
    | 'social-only'
    | 'missing-source'
  salaryWorkbookPath?: string
  salaryWorkbookName?: string
  socialSecurityWorkbookPath?: string
  socialSecurityWorkbookName?: string
  taxWorkbookPath?: string
  taxWorkbookName?: string
  /** The older ones, as the tax may be spread over several. Each with the months it was set aside in. */
  furtherTaxWorkbooks: { path: string; setAside: string[] }[]
  temporaryPayrollWorkbookPath?: string
  temporaryPayrollWorkbookName?: string
  /** In these months, given as month keys, the current version counts and not the file named here. */
  setAside: Record<SourceVersionKind, string[]>
}

export interface AnnualAdjustmentSourceDetection {
  salaryWorkbookPath?: string
  salaryWorkbookName?: string
  housingAccountWorkbookPath?: string
  housingAccountWorkbookName?: string
  /** Newest first. */
  insuranceDetailWorkbookPaths: string[]
  insuranceDetailWorkbookNames: string[]
  taxTemplateWorkbookPath?: string
  taxTemplateWorkbookName?: string
  socialBaseTemplateWorkbookPath?: string
  socialBaseTemplateWorkbookName?: string
}
