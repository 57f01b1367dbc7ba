/*
 * Works out new housing subsidies for retirees from an exported pension sheet, the stored retiree
 * rows and last December's history, then shows the differences or writes the ticked ones. Preview
 * and apply run the same computation. Apply reads the workbook again and recomputes inside its
 * transaction, so the ticks are matched against the rows as they are then, by keys made with both
 * periods and the row id. Once the transaction has ended, a detail workbook lists written,
 * unticked and skipped people.
 */
import path from 'node:path'
import {
  pickTicked,
  type StoredRow,
  staleMessages,
  withKey,
} from '../../../shared/adjustments/corrections/changes.ts'
import {
  compareRetireeHousing,
  type PensionExport,
  parsePensionExport,
  type RetireeHousingApplyResult,
  type RetireeHousingChange,
  type RetireeHousingPreview,
} from '../../../shared/adjustments/corrections/retiree-housing.ts'
import { mapRetiredHousingRows } from '../../../shared/adjustments/retired-housing.ts'
import { roundCents } from '../../../shared/money.ts'
import { messageOf } from '../../../shared/text.ts'
import { type Connection, getDatabase, transact } from '../../app/database/index.ts'
import { loadHistoryRetiredHousing } from '../../payroll/tables/index.ts'
import { getWorksheetByName } from '../../worksheets/definitions/index.ts'
import { readWorksheetRowsFromWorkbookFile } from '../../worksheets/import/index.ts'
import { detectCurrentSalaryTablesPeriod } from '../../worksheets/salary/index.ts'
import { readChosenFile } from '../reviewed-files.ts'
import { applyLoggedWorksheetUpdates } from './logged-updates.ts'
import { exportList, readWorksheetRows } from './tables.ts'

export async function previewRetireeHousingPlan(filePath: string): Promise<RetireeHousingPreview> {
  const pensions = await readPensionExport(filePath)
  return computeRetireeHousingPlan(await getDatabase(), filePath, pensions).preview
}

/** Writes in both data-source modes. */
export async function applyRetireeHousingChanges(
  filePath: string,
  selectedKeys: unknown,
): Promise<RetireeHousingApplyResult> {
  // Read before the transaction starts, since writeTicked runs straight through and awaits
  // nothing.
  const pensions = await readPensionExport(filePath)
  const { preview, written, staleCount } = await transact((db) =>
    writeTicked(db, filePath, pensions, selectedKeys),
  )
  // The subsidies are already stored by now. A failed export therefore becomes a message with an
  // empty detailPath; a rejection would look as if nothing had been written and invite a second
  // run.
  const { detailPath, message } = await exportRetireeHousingDetail(preview, written).then(
    (detailPath) => ({ detailPath, message: `核算明细已导出：${detailPath}` }),
    (error) => ({
      detailPath: '',
      message: `核算明细导出失败，但退休房补已经写入，请勿重复执行；失败原因：${messageOf(error)}`,
    }),
  )
  const messages = [
    `已调整 ${written.size} 人的退休房补并记录操作日志`,
    message,
    '追溯差额请按生效月份自行核算，填入退休工资的补发工资；生成月度报表时会自动出退休房补变动文件',
    ...staleMessages(staleCount, '人'),
  ]
  return { updatedRows: written.size, detailPath, messages }
}

function writeTicked(
  db: Connection,
  filePath: string,
  pensions: PensionExport,
  selectedKeys: unknown,
) {
  const { preview, differences, period } = computeRetireeHousingPlan(db, filePath, pensions)
  const { fileName, basePeriod, pensionPeriod } = preview
  const { ticked, staleCount } = pickTicked(preview.changes, selectedKeys)
  // Membership goes by object identity: the ticked changes have to be the very objects held in
  // preview.changes and differences, not copies. The detail export tests the same set.
  const written = new Set(ticked)
  applyLoggedWorksheetUpdates(
    db,
    'retiree-housing',
    {
      targetName: '退休工资',
      reason: `按人员明细导出 ${fileName} 调整退休房补`,
      meta: { filePath, period, basePeriod, pensionPeriod },
    },
    differences
      .filter(({ change }) => written.has(change))
      .map(({ row, change }) => ({
        worksheetName: '退休工资',
        row,
        after: { 住房补贴: change.target },
      })),
  )
  return { preview, written, staleCount }
}

function computeRetireeHousingPlan(db: Connection, filePath: string, pensions: PensionExport) {
  const period = detectCurrentSalaryTablesPeriod()
  // The base is December of the year before the current salary period: any period in 2025 uses
  // 2024-12.
  const year = period.year - 1
  const december = loadHistoryRetiredHousing({ year, month: 12 })
  // Without that month there is no base, so preview and apply both stop. In apply this happens
  // before the first update.
  if (!december)
    throw new Error(
      `历史工资中没有 ${year}年12月，无法取得上年房补基数。请先在「历史工资」页面对 ${year}年12月 执行回补，再调整房补。`,
    )
  const retirees = mapRetiredHousingRows(readWorksheetRows(db, '退休工资', ['住房补贴']))
  if (!retirees.length) throw new Error('退休工资没有数据，无法调整房补。')

  const { differences: found, ...others } = compareRetireeHousing(retirees, december, pensions)
  const differences = found.map(({ change, retiree }) => {
    // The cast relies on raw still holding the row that readWorksheetRows supplied, because its id
    // goes into the key and the whole row goes to the logged update.
    const row = retiree.raw as StoredRow
    return { row, change: withKey(change, period, pensions.period, row.id) }
  })
  // What compareRetireeHousing returns besides the differences, such as the skipped people, is
  // spread in unchanged.
  const preview: RetireeHousingPreview = {
    filePath,
    fileName: path.basename(filePath),
    basePeriod: `${year}-12`,
    pensionPeriod: pensions.period,
    changes: differences.map(({ change }) => change),
    ...others,
  }
  return { preview, differences, period }
}

async function readPensionExport(filePath: string): Promise<PensionExport> {
  if (!filePath) throw new Error('请选择人员明细导出文件（外网下载的退休人员待遇明细）。')
  // Only the ending is tested, in either letter case: "a.XLS" passes, "a.xlsx.bak" does not.
  if (!/\.xlsx?$/i.test(filePath))
    throw new Error('请选择人员明细导出的 Excel 文件（.xls / .xlsx）')
  const worksheet = getWorksheetByName('人员明细导出')
  const options = { allowUnknownHeaders: true, allowStarredHeaders: true }
  const rows = await readChosenFile(filePath, () =>
    readWorksheetRowsFromWorkbookFile(filePath, worksheet, options),
  )
  return parsePensionExport(rows)
}

function exportRetireeHousingDetail(
  { basePeriod, pensionPeriod, changes, skipped }: RetireeHousingPreview,
  written: ReadonlySet<RetireeHousingChange>,
) {
  // Eight columns. A skipped person has two identifying cells, five nulls and the reason, which so
  // lands in the eighth, 处理. An empty pension period is headed 全表.
  return exportList('退休房补核算', '退休房补核算', [
    [
      '证件号码',
      '姓名',
      `上年12月房补（${basePeriod}）`,
      `基本养老金（${pensionPeriod || '全表'}）`,
      '调整前房补',
      '新房补',
      '月差额',
      '处理',
    ],
    ...changes.map((change) => {
      const { idCard, name, previousDecember, pension, current, target } = change
      const handling = written.has(change) ? '已写入' : '未勾选'
      // The monthly difference is new minus old: a target of 320.5 against a current 300 gives
      // 20.5, and a cut comes out negative.
      return [
        idCard,
        name,
        previousDecember,
        pension,
        current,
        target,
        roundCents(target - current),
        handling,
      ]
    }),
    ...skipped.map(({ idCard, name, reason }) => [
      idCard,
      name,
      ...Array(5).fill(null),
      `跳过：${reason}`,
    ]),
  ])
}
