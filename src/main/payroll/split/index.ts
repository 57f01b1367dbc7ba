export { loadInsuranceBasisForMonth } from './basis.ts'
export { readSocialDeclarationWorkbook } from './declaration-file.ts'
export { reloadCurrentTaxSource, splitSocialAndTaxForPeriod } from './split.ts'
