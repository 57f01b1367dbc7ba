import { readInstallerData } from '../worksheets/definitions/index.ts'

interface School {
  unitName: string
  budgetCode: string
  stage: string
  /** The school's withholding account with the payee bank. */
  agreementNumber: string
  functionCode: string
}

interface SchoolDirectory {
  schools?: School[]
  payees?: {
    /** Receives social insurance and tax. */
    withholding?: { name?: string; bank?: string }
    housing?: { name?: string; bank?: string; account?: string }
  }
}

/** The schools and payees of the county, as far as the installation has supplied them. */
export function readSchoolDirectory(): SchoolDirectory {
  return readInstallerData<SchoolDirectory>('school-directory.json') ?? {}
}
