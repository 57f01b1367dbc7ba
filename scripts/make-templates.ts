/** Writes the three templates that the program ships; run it after a layout has changed. */

import { mkdirSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { SHIPPED_TEMPLATES } from '../src/main/adjustments/annual/templates.ts'
import { fillWorkbookTemplate } from '../src/main/workbooks/index.ts'
import {
  BuiltinTemplateFiles,
  HOUSING_FUND_LAYOUT,
  PERSONAL_TAX_LAYOUT,
  SOCIAL_BASE_LAYOUT,
} from '../src/shared/adjustments/annual/declarations.ts'

/** The xls writer cannot format a whole column as text, only empty cells in it. */
const PREPARED_ROWS = 200

const templates = [
  [BuiltinTemplateFiles.personalTax, PERSONAL_TAX_LAYOUT],
  [BuiltinTemplateFiles.socialBase, SOCIAL_BASE_LAYOUT],
  [BuiltinTemplateFiles.housingFund, HOUSING_FUND_LAYOUT],
] as const

mkdirSync(SHIPPED_TEMPLATES, { recursive: true })
for (const [fileName, layout] of templates) {
  const rows = Array(layout.format === 'xls' ? PREPARED_ROWS : 0).fill(layout.widths.map(() => ''))
  const bytes = await fillWorkbookTemplate({ ...layout, rows })
  writeFileSync(path.join(SHIPPED_TEMPLATES, fileName), bytes)
}
