/** The authorities' templates, filled by Excel where there is one and by our own writer elsewhere. */

import { existsSync, mkdirSync, readFileSync } from 'node:fs'
import path from 'node:path'
import {
  type BuiltinTemplateFiles,
  HOUSING_FUND_LAYOUT,
  housingDeclarationRow,
  housingFundCells,
  PERSONAL_TAX_LAYOUT,
  personalTaxCells,
  SOCIAL_BASE_LAYOUT,
  type SocialBaseRow,
  socialBaseCells,
} from '../../../shared/adjustments/annual/declarations.ts'
import type {
  AnnualAdjustmentSource,
  PersonalTaxIncomeRow,
} from '../../../shared/adjustments/annual/types.ts'
import { localTimestamp } from '../../../shared/dates.ts'
import { now } from '../../app/clock.ts'
import { isDevIsolationMode } from '../../app/development/index.ts'
import { shell } from '../../app/environment.ts'
import { replaceFile } from '../../app/files.ts'
import { dataOutputFilePath, dataRootPath } from '../../app/instance/index.ts'
import { runPowerShellScriptFile, withScriptDataFile } from '../../excel/index.ts'
import {
  fillWorkbookTemplate,
  readExternalWorkbook,
  saveWorkbook,
  type TemplateFill,
  workbookExtensionOf,
} from '../../workbooks/index.ts'
import {
  buildHousingFundTemplateFillScript,
  buildPersonalTaxTemplateFillScript,
  buildSocialBaseTemplateFillScript,
  type TemplateFillPaths,
} from './template-scripts.ts'

type BuiltinTemplateFile = (typeof BuiltinTemplateFiles)[keyof typeof BuiltinTemplateFiles]

/**
 * What sets one declaration apart. `buildScript` picks members from the raw rows by name,
 * `cellsOf` lays the same rows out for our own writer, so a change of columns belongs in both.
 */
interface Declaration<Row> {
  layout: Omit<TemplateFill, 'rows'>
  cellsOf(row: Row): (string | number)[]
  buildScript(paths: TemplateFillPaths): string
  failureLabel: string
  /** Our own writer builds this one from its layout. */
  isTemplateForExcelOnly?: true
}

/**
 * Four levels up from this folder; moving the module means changing the count.
 */
export const SHIPPED_TEMPLATES = path.resolve(
  import.meta.dirname,
  '../../../../resources/templates',
)

/** One Excel runs at a time. */
let lastExcelFill = Promise.resolve()

/** A copy, once made, is used from then on: the user may have put the original in its place. */
export function resolveBuiltinTemplatePath(fileName: BuiltinTemplateFile): string | undefined {
  const copy = dataRootPath('内置模板', fileName)
  try {
    if (existsSync(copy)) return copy
    mkdirSync(path.dirname(copy), { recursive: true })
    replaceFile(copy, readFileSync(path.join(SHIPPED_TEMPLATES, fileName)))
    return copy
  } catch (cause) {
    // Outside development this is not fatal: the caller gets undefined, which the writers below
    // accept as having no template.
    if (isDevIsolationMode()) throw new Error('开发内置模板不可用', { cause })
    console.warn(`内置模板“${fileName}”不可用，改用程序自己的版式`, cause)
  }
}

/**
 * An undefined path fails here like a file that does not exist, which is why the guard can promise
 * a string.
 */
function canUseExcelAutomation(templatePath: string | undefined): templatePath is string {
  return !isDevIsolationMode() && Boolean(shell().startPowerShell) && existsSync(templatePath ?? '')
}

export function writePersonalTaxImportWorkbook(
  outputPath: string,
  templatePath: string | undefined,
  rows: readonly PersonalTaxIncomeRow[],
) {
  return writeDeclaration(outputPath, templatePath, rows, {
    layout: PERSONAL_TAX_LAYOUT,
    cellsOf: personalTaxCells,
    buildScript: buildPersonalTaxTemplateFillScript,
    failureLabel: '写入个税导入模板失败',
  })
}

export function writeSocialBaseDeclarationWorkbook(
  outputPath: string,
  templatePath: string | undefined,
  rows: readonly SocialBaseRow[],
) {
  return writeDeclaration(outputPath, templatePath, rows, {
    layout: SOCIAL_BASE_LAYOUT,
    cellsOf: socialBaseCells,
    buildScript: buildSocialBaseTemplateFillScript,
    failureLabel: '写入社保基数模板失败',
  })
}

export function writeHousingFundDeclarationWorkbook(
  outputPath: string,
  templatePath: string | undefined,
  { salaryRows, housingByIdCard }: AnnualAdjustmentSource,
) {
  // Salary rows decide who is declared. Someone in `housingByIdCard` without a salary row is left
  // out, and someone without housing data is still passed on.
  const rows = salaryRows.map((row) => housingDeclarationRow(row, housingByIdCard.get(row.idCard)))
  return writeDeclaration(outputPath, templatePath, rows, {
    layout: HOUSING_FUND_LAYOUT,
    cellsOf: housingFundCells,
    buildScript: buildHousingFundTemplateFillScript,
    failureLabel: '写入公积金申报模板失败',
    isTemplateForExcelOnly: true,
  })
}

/** A free path in the output folder that begins with the unit's name. */
export function unitOutputPath(unitName: string, restOfName: string): string {
  // Blanks and the characters Windows forbids in file names are dropped: `一中/东 校` becomes `一中东校`.
  return dataOutputFilePath(unitName.replace(/[\s\\/:*?"<>|]/g, '') + restOfName)
}

/** 202503101430 */
export function adjustmentMinuteStamp(): string {
  // Two calls within the same minute give the same stamp.
  return localTimestamp(now()).slice(0, 12)
}

/**
 * Chooses between Excel and our own writer once, at the start. If Excel then fails, the error goes
 * to the caller; there is no second attempt with our own writer.
 */
async function writeDeclaration<Row>(
  outputPath: string,
  templatePath: string | undefined,
  rows: readonly Row[],
  { layout, cellsOf, buildScript, failureLabel, isTemplateForExcelOnly }: Declaration<Row>,
) {
  // Excel saves in the template's own format, and will not open one under the other extension.
  if (canUseExcelAutomation(templatePath) && workbookExtensionOf(templatePath) === layout.format) {
    // Waits for the fill before it, whether that one succeeded or not.
    const filled = lastExcelFill.then(async () => {
      // Excel is given no template that our own reader refuses.
      await readExternalWorkbook(templatePath)
      // The script finds members by their names in the JSON, so renaming one in a row type breaks
      // the script without a type error.
      await withScriptDataFile('template-fill', rows, (dataPath) =>
        runPowerShellScriptFile(buildScript({ templatePath, outputPath, dataPath }), failureLabel),
      )
      // A script that has ended is no proof that there is a file.
      if (!existsSync(outputPath))
        throw new Error(
          `${failureLabel}：Excel 没有写出文件。请确认杀毒软件没有拦截 Excel 和 PowerShell，然后重试`,
        )
    })
    // The queue swallows the failure so that the next fill still starts, while `filled` carries it
    // to this caller. Nothing is awaited before this line, so of two calls made together the
    // second still lines up behind the first.
    lastExcelFill = filled.catch(() => {})
    return filled
  }
  // Also reached with Excel at hand, when the template's extension is not the layout's format.
  const template = !isTemplateForExcelOnly && existsSync(templatePath ?? '') ? templatePath : ''
  const fill = { ...layout, rows: rows.map(cellsOf) }
  saveWorkbook(outputPath, await fillWorkbookTemplate(fill, template))
}
