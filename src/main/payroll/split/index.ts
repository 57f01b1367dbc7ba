export { loadInsuranceBasisForMonth } from './basis.ts'
export { readSocialDeclarationWorkbook } from './declaration-file.ts'
export { loadSchoolHireLedger } from './school-hire-ledger.ts'
export { reloadCurrentTaxSource, splitSocialAndTaxForPeriod } from './split.ts'
