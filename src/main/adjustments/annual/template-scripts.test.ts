/*
 * Builds each of the three fill scripts and reads the generated text back, so no Excel is needed:
 * it checks the order of the columns, the first row and width of the data range, and the quoting
 * of the paths.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { openBusiness } from '../../../../tests/support/business.ts'
import {
  buildHousingFundTemplateFillScript,
  buildPersonalTaxTemplateFillScript,
  buildSocialBaseTemplateFillScript,
} from './template-scripts.ts'

test('each template gets its members in its columns', async () => {
  await using _ = await openBusiness()
  // The apostrophe must come out doubled, or it would end the PowerShell string early.
  const paths = { templatePath: '模板.xls', outputPath: "O'.xls", dataPath: '行.json' }
  const cases = [
    [
      buildPersonalTaxTemplateFillScript,
      2,
      "'' name '居民身份证' idCard income 0 pension medical unemployment housing 0 0 0 0 0 0 0 annuity 0 0 0 0 0 0 0 0 0 ''",
    ],
    [
      buildSocialBaseTemplateFillScript,
      4,
      "name '201' idCard '' base base base base base base base",
    ],
    [
      buildHousingFundTemplateFillScript,
      3,
      'idCard name beforeBase afterBase unitAmount personalAmount monthlyAmount housingAllowance account',
    ],
  ] as const
  for (const [build, firstRow, columns] of cases) {
    const script = build(paths)
    // An expression that reads `$row` counts as the member it reads, so `[double](Read-Amount
    // $row.income)` gives `income`; one without stays as written, hence the quoted constants.
    const cells = [...script.matchAll(/\$block\[\$index, \d+\] = (?:.*\$row\.(\w+)|(.*))/g)]
    assert.equal(cells.map(([, member, value]) => member ?? value).join(' '), columns)
    assert.ok(script.includes(`Item(${firstRow}, 1), $sheet.Cells.Item($lastRow, ${cells.length})`))
    assert.ok(script.includes("Copy('模板.xls', 'O''.xls', $true)"))
  }
})
