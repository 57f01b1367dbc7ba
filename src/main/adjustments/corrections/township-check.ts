/*
 * Checks the 其他一 amount of each salary row against the township table and the remote standard, and
 * settles the ticked differences. Preview and apply share buildTownshipCheck, which reads both
 * worksheets and the settings afresh. In "integrated" mode the expected amounts are written to
 * 在职工资; otherwise the salary rows stay as they are and a list is exported. Only the preview runs
 * the yearly increment first.
 */
import {
  pickTicked,
  staleMessages,
  withKey,
} from '../../../shared/adjustments/corrections/changes.ts'
import {
  compareTownshipAllowance,
  NOT_IN_TOWNSHIP_TABLE,
  TOWNSHIP_FLAG_TEXTS,
  TOWNSHIP_OTHER_ONE_REMARK,
  type TownshipCheckApplyResult,
  type TownshipCheckChange,
  type TownshipCheckPreview,
} from '../../../shared/adjustments/corrections/township-check.ts'
import { roundCents } from '../../../shared/money.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { readMonthlyPayrollSettings } from '../../app/settings/index.ts'
import { detectCurrentSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import {
  applyTownshipAllowanceYearlyIncrement,
  readLastIncreaseYear,
} from '../../worksheets/township/index.ts'
import { applyLoggedWorksheetUpdates } from './logged-updates.ts'
import { exportList, readWorksheetRows } from './tables.ts'

export async function loadTownshipCheckPreview(): Promise<TownshipCheckPreview> {
  // A program that was left open over New Year has missed the start that adds the year.
  const { applied: hasAddedYear } = await applyTownshipAllowanceYearlyIncrement()
  // Has to follow the increment, so that the comparison sees the raised standards if a year was
  // just added.
  const { preview, differences } = buildTownshipCheck(await getDatabase())
  return { ...preview, hasAddedYear, changes: differences.map(({ change }) => change) }
}

export async function applyTownshipCheckChanges(
  selectedKeys: unknown,
): Promise<TownshipCheckApplyResult> {
  const { mode, changes, ticked, staleCount } = await transact((db) =>
    writeTicked(db, selectedKeys),
  )
  if (mode === 'integrated') {
    const messages = [
      `已更新在职工资 ${ticked.length} 人的其他一（乡镇补贴 + 边远补贴）`,
      '生成月度报表时会对比上月封存，自动出在职变动文件；如需追溯补发，请自行算好填入补发工资',
      ...staleMessages(staleCount, '人'),
    ]
    return { mode, updatedRows: ticked.length, messages }
  }
  // Falls back to all differences when none is ticked.
  const exportPath = await exportTownshipDifferences(ticked.length ? ticked : changes)
  const messages = [
    `当前是工资表模式，本地在职工资未改动。差异清单已导出：${exportPath}`,
    '请照清单修改工资表的「农村教师补贴」「边远补贴」两列，预处理时会写回本地并生成工资导入文件',
  ]
  return { mode, updatedRows: 0, exportPath, messages }
}

function writeTicked(db: Connection, selectedKeys: unknown) {
  const {
    preview: { mode, remoteStandard },
    differences,
    period,
  } = buildTownshipCheck(db)
  const changes = differences.map(({ change }) => change)
  const { ticked, staleCount } = pickTicked(changes, selectedKeys)
  // Empty outside integrated mode, so the call below gets no updates, while ticked is still
  // returned to choose what is exported. Lookup is by object identity, which holds because changes
  // and differences share their change objects.
  const written = new Set(mode === 'integrated' ? ticked : [])
  // Amount and remark change together: an expected 500 sets the standard remark, an expected 0
  // clears it, so no remark outlives its allowance.
  applyLoggedWorksheetUpdates(
    db,
    'township-check',
    {
      targetName: '在职工资',
      reason: '按乡镇补贴核对结果更新在职工资其他一',
      meta: { period, remoteStandard },
    },
    differences
      .filter(({ change }) => written.has(change))
      .map(({ row, change: { expected } }) => ({
        worksheetName: '在职工资',
        row,
        after: { 其他一: expected, 备注一: expected > 0 ? TOWNSHIP_OTHER_ONE_REMARK : '' },
      })),
  )
  return { mode, changes, ticked, staleCount }
}

function buildTownshipCheck(db: Connection) {
  const tableRows = readWorksheetRows(db, '乡镇补贴', ['身份证号', '姓名', '新标准', '人员状态'])
  const salaryRows = readWorksheetRows(db, '在职工资', [
    '证件号码',
    '姓名',
    '工资批次编码',
    '其他一',
    '备注一',
  ])
  const { dataSourceMode: mode, remoteTownshipAllowance } = readMonthlyPayrollSettings(db)
  // A negative setting counts as no remote allowance: -50 becomes 0. The same rounded figure is
  // compared, shown and logged.
  const remoteStandard = roundCents(Math.max(0, remoteTownshipAllowance))
  const { differences, ...notes } = compareTownshipAllowance(tableRows, salaryRows, remoteStandard)
  const period = detectCurrentSalaryTablesPeriod()
  // The mode goes into the key beside the period and the row id, so a tick belongs to the mode in
  // which it was made. The stored row stays next to its change because the logged update needs it.
  return {
    period,
    differences: differences.map(({ change, row }) => ({
      row,
      change: withKey(change, period, mode, row.id),
    })),
    preview: {
      mode,
      remoteStandard,
      tableCount: tableRows.length,
      lastIncreaseYear: readLastIncreaseYear(db),
      ...notes,
    },
  }
}

function exportTownshipDifferences(changes: readonly TownshipCheckChange[]) {
  return exportList('乡镇补贴差异', '乡镇补贴差异', [
    [
      '身份证号',
      '姓名',
      '农村教师补贴（应发）',
      '边远补贴（应发）',
      '现发合计（其他一）',
      '应发合计',
      '差额',
      '说明',
    ],
    ...changes.map(({ idCard, name, township, remote, current, expected, flag, notInTable }) => {
      // The filter removes an empty flag text and the false left by a person who is in the table,
      // so the separator appears only between two real notes.
      const note = [TOWNSHIP_FLAG_TEXTS[flag], notInTable && NOT_IN_TOWNSHIP_TABLE]
        .filter(Boolean)
        .join('；')
      // The difference is due minus paid: 600 expected against 500 current gives 100, and an
      // overpayment is negative.
      return [
        idCard,
        name,
        township,
        remote,
        current,
        expected,
        roundCents(expected - current),
        note,
      ]
    }),
  ])
}
