/** The record of one of the two installations that can stand side by side on a PC. */
export interface AppInstance {
  id: 'main' | 'copy2'
  displayName: string
  isSecondary: boolean
  businessRoot: string
  dataRoot: string
  installRoot: string
  businessImportRoot: string
  importFolder: string
  salaryOutputRoot: string
  dataOutputRoot: string
  legacySalaryOutputRoot: string
  tempRoot: string
  userDataRoot: string
  portalPartitionPrefix: string
  shortcutSuffix: string
}
