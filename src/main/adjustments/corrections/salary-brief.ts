/*
 * Compares a salary brief workbook with the local salary rows and carries out the ticked
 * differences. The data-source mode decides how: "integrated" writes the amounts into 在职工资,
 * otherwise they only go into an exported list. Newly found person codes are written to 人事信息 in
 * both modes, whatever is ticked. Preview and apply both validate the request, read the file and
 * call compare; apply does the comparison inside the transaction that writes, so that ticks meet
 * current data.
 */
import path from 'node:path'
import {
  parseSalaryBriefRows,
  SALARY_BRIEF_ITEMS,
  type SalaryBrief,
} from '../../../shared/adjustments/corrections/brief-sheet.ts'
import { pickTicked, staleMessages } from '../../../shared/adjustments/corrections/changes.ts'
import {
  buildSalaryBriefComparison,
  SALARY_BRIEF_FLAG_TEXTS,
  type SalaryBriefApplyResult,
  type SalaryBriefChange,
  type SalaryBriefPreview,
  type SalaryBriefRequest,
} from '../../../shared/adjustments/corrections/salary-brief.ts'
import { normalizeIdCardKey } from '../../../shared/identity.ts'
import { roundCents } from '../../../shared/money.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { readMonthlyPayrollSettings } from '../../app/settings/index.ts'
import { cellValue, readExternalWorkbook } from '../../workbooks/index.ts'
import { detectCurrentSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import { readChosenFile } from '../reviewed-files.ts'
import { applyLoggedWorksheetUpdates, type LoggedWorksheetUpdate } from './logged-updates.ts'
import { exportList, readWorksheetRows } from './tables.ts'

/**
 * What validation leaves: a path with an Excel ending, and assignments from person code to a
 * normalized id card that is never empty.
 */
interface CheckedRequest {
  filePath: string
  assignments: Map<string, string>
}

export async function previewSalaryBrief(request: SalaryBriefRequest): Promise<SalaryBriefPreview> {
  const { filePath, assignments } = validateSalaryBriefRequest(request)
  const brief = await readSalaryBriefFile(filePath)
  const { preview } = compare(await getDatabase(), brief, assignments)
  return { filePath, fileName: path.basename(filePath), ...preview }
}

/** In the salary-workbook mode the workbook is the master, so only the codes are written. */
export async function applySalaryBriefChanges(
  request: SalaryBriefRequest & { selectedKeys?: string[] },
): Promise<SalaryBriefApplyResult> {
  const checked = validateSalaryBriefRequest(request)
  const brief = await readSalaryBriefFile(checked.filePath)
  const { preview, ticked, staleCount, batchId, updatedRows } = await transact((db) =>
    writeTicked(db, brief, checked, request.selectedKeys),
  )
  const { mode, codesToSave, changes } = preview
  const codes = codesToSave
    ? [`已把 ${codesToSave} 人的人员编号记进人事信息，明年起按编号对人`]
    : []
  const stale = staleMessages(staleCount, '项')

  if (mode === 'integrated') {
    const messages = [
      `已按简表更新在职工资 ${updatedRows} 人、${ticked.length} 项`,
      ...codes,
      '生成月度报表时会对比上月封存，自动出在职工资变动文件；如需追溯补发，请自行算好填入补发工资',
      ...stale,
    ]
    // People and items are counted apart: three ticked items of one person give 1 row and 3
    // fields.
    return { batchId, mode, updatedRows, updatedFields: ticked.length, messages }
  }
  // With nothing ticked the list holds all differences, so this mode still delivers something to
  // work from.
  const exportPath = await exportSalaryBriefDifferences(
    checked.filePath,
    ticked.length ? ticked : changes,
  ).catch((cause) => {
    // Saved codes are already in the database when the export fails, so the error has to say so.
    // With none saved, nothing was changed and the original error goes on as it is.
    if (!codesToSave) throw cause
    throw new Error(`${codes[0]}；但差异清单没有导出：${messageOf(cause)}`, { cause })
  })
  const messages = [
    `当前是工资表模式，本地在职工资未改动。差异清单已导出：${exportPath}`,
    ...codes,
    '请照清单修改工资表，预处理时会把工资表写回本地并生成工资导入文件',
    ...stale,
  ]
  return { batchId, mode, updatedRows, updatedFields: 0, exportPath, messages }
}

function writeTicked(
  db: Connection,
  brief: SalaryBrief,
  { filePath, assignments }: CheckedRequest,
  selectedKeys: unknown,
) {
  const { preview, people, newCodes, period } = compare(db, brief, assignments)
  const { mode, cutoff } = preview
  const { ticked, staleCount } = pickTicked(preview.changes, selectedKeys)
  // Grouping by the person found for the id card gives one update per salary row, however many of
  // its items are ticked. Outside integrated mode the groups are empty, so no amounts are written.
  const byPerson = Map.groupBy(mode === 'integrated' ? ticked : [], ({ idCard }) =>
    people.get(idCard),
  )
  // An id card missing from people groups under undefined and yields no update. Otherwise the
  // items merge into one object: 职务工资 3000 and 级别工资 2500 become two fields of the same after.
  const amounts = [...byPerson].flatMap(([person, changes]): LoggedWorksheetUpdate[] => {
    const after = Object.fromEntries(changes.map(({ field, briefValue }) => [field, briefValue]))
    return person ? [{ worksheetName: '在职工资', row: person.row, after }] : []
  })
  const codes = newCodes.map(({ row, personCode }) => ({
    worksheetName: '人事信息',
    row,
    after: { 人员编号: personCode },
  }))
  // Amounts and codes go into one logged batch under a single batchId. updatedRows counts the
  // amounts alone, so it is 0 when only codes were written.
  const batchId = applyLoggedWorksheetUpdates(
    db,
    'salary-brief',
    {
      targetName: '在职工资',
      reason: `按调资简表 ${path.basename(filePath)} 更新在职工资`,
      meta: { filePath, mode, period, cutoff },
    },
    [...amounts, ...codes],
  )
  return { preview, ticked, staleCount, batchId, updatedRows: amounts.length }
}

/**
 * Needs every listed column to be defined, including one for each brief item, before any rows are
 * compared. The period is handed on so that the log names the same one that the comparison used.
 */
function compare(db: Connection, brief: SalaryBrief, assignments: ReadonlyMap<string, string>) {
  const local = {
    salaryRows: readWorksheetRows(db, '在职工资', [
      '证件号码',
      '姓名',
      '工资批次编码',
      ...Object.keys(SALARY_BRIEF_ITEMS),
    ]),
    personnelRows: readWorksheetRows(db, '人事信息', ['身份证号码', '人员编号']),
    mode: readMonthlyPayrollSettings(db).dataSourceMode,
    period: detectCurrentSalaryTablesPeriod(),
  }
  return { ...buildSalaryBriefComparison(brief, assignments, local), period: local.period }
}

/**
 * Takes nothing about the request for granted: a missing request or path becomes an empty string,
 * which fails the test for the ending.
 */
function validateSalaryBriefRequest(request?: SalaryBriefRequest): CheckedRequest {
  const filePath = String(request?.filePath ?? '')
  if (!/\.xlsx?$/i.test(filePath)) throw new Error('请选择调资简表 Excel 文件（.xls / .xlsx）')
  // An id card that is not a string turns into an empty one and is dropped: { A1: 5, A2: '' }
  // leaves no assignments.
  const assignments = Object.entries(request?.assignments ?? {})
    .map(
      ([code, idCard]) =>
        [code, typeof idCard === 'string' ? normalizeIdCardKey(idCard) : ''] as const,
    )
    .filter(([, idCard]) => idCard)
  return { filePath, assignments: new Map(assignments) }
}

async function readSalaryBriefFile(filePath: string): Promise<SalaryBrief> {
  // Only the first sheet is read; further ones are ignored.
  const [sheet] = (await readChosenFile(filePath, readExternalWorkbook)).sheets
  if (!sheet) throw new Error('调资简表是空的')
  const rows = sheet.rows.map((cells, row) =>
    cells.map((_, column) => cellValue(sheet, row, column)),
  )
  return parseSalaryBriefRows(rows, sheet.firstRow)
}

function exportSalaryBriefDifferences(briefPath: string, changes: readonly SalaryBriefChange[]) {
  // The stem carries the brief's own name without its ending: 简表.xlsx gives 调资差异_简表, to which
  // exportList adds the time. The difference is brief minus local, so 3200 against 3000 shows 200.
  return exportList(`调资差异_${path.parse(briefPath).name}`, '调资差异', [
    ['人员编号', '姓名', '证件号码', '项目', '本地现值', '简表值', '差额', '说明'],
    ...changes.map(({ personCode, name, idCard, field, localValue, briefValue, flag }) => [
      personCode,
      name,
      idCard,
      field,
      localValue,
      briefValue,
      roundCents(briefValue - localValue),
      SALARY_BRIEF_FLAG_TEXTS[flag],
    ]),
  ])
}
