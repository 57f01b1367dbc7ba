/** What the confirming call of the write-back costs beside reading and hashing the salary tables. */
import assert from 'node:assert/strict'
import { createHash } from 'node:crypto'
import { transact } from '../../src/main/app/database/index.ts'
import { parseSalaryWorkbook } from '../../src/main/payroll/sources/index.ts'
import {
  confirmSalaryDifferences,
  planWorkbookWriteBack,
  SalaryDifferencePreviewError,
  sourceFilesFingerprint,
} from '../../src/main/payroll/write-back/index.ts'
import { workbookDeductionTotalsByIdCard } from '../../src/shared/payroll/write-back/write-back-plan.ts'
import { SALARY_WORKSHEET_NAMES } from '../../src/shared/worksheets/salary.ts'
import { openBusiness } from '../../tests/support/business.ts'
import { inventSchool, storeSchool } from '../../tests/support/school.ts'
import { sampleTax, writeSourceFiles } from '../../tests/support/source-files.ts'
import { ratioOf, report } from '../measure.ts'

/** A school of this size has 2,000 people in service. */
const SCHOOL_SIZE = 2394
const ROUNDS = 9

await using business = await openBusiness()
const school = await transact((db) => storeSchool(db, inventSchool(SCHOOL_SIZE)))
const files = writeSourceFiles(business.root, school)
const salary = await parseSalaryWorkbook(files.salaryWorkbookPath)
// The label of the report and the count of preview rows below both rest on this number, so a
// change in the invented school stops the run here.
assert.equal(salary.activePeople.length, 2000)

let round = 0
let taxes: Record<string, number>
let token: string

/**
 * The arrow function reads the token at each call and so takes the one that previewNewTaxes stored
 * last. Passing the value itself would fix it before any preview had run.
 */
const ratio = await ratioOf(() => writeBack(token), readAndHash, ROUNDS, previewNewTaxes)
report('confirm a new tax for 2,000 people, against reading and hashing the tables', ratio, 5)

async function previewNewTaxes() {
  round++
  // Each round raises every tax by one more: a sample tax of 10 becomes 11, then 12. There is thus
  // a new difference to confirm each time.
  taxes = Object.fromEntries(
    salary.activePeople.map(({ idCard }, index) => [idCard, sampleTax(index) + round]),
  )
  // The rejection is the wanted result and is turned into a value. Should the call succeed
  // instead, the next assertion fails.
  const error = await writeBack().catch((error) => error)
  assert.ok(error instanceof SalaryDifferencePreviewError)
  // Each person appears in three rows of the preview, 6,000 in all.
  assert.equal(error.preview.rows.length, 3 * 2000)
  token = error.preview.token
}

/**
 * Without a token the call is expected to end in a preview, with one it confirms. The fingerprint
 * and the plan are made anew on every call, so their cost is part of the time.
 */
function writeBack(payrollReviewToken?: string) {
  const input = { ...school.period, ...files, payrollReviewToken }
  return confirmSalaryDifferences(
    taxes,
    { recomputeBackpayInTaxCol: true },
    workbookDeductionTotalsByIdCard(salary.activePeople),
    {
      input,
      sourceHash: sourceFilesFingerprint(input),
      activeWriteBackPlan: planWorkbookWriteBack(salary),
    },
  )
}

function readAndHash() {
  const tables = SALARY_WORKSHEET_NAMES.map((name) => business.db.all(`SELECT * FROM "${name}"`))
  return createHash('sha256').update(JSON.stringify(tables)).digest('hex')
}
