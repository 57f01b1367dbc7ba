import { reactive } from 'vue'
import { changedFields, describeNewerFields, fieldsOf } from '../../shared/form-changes.ts'
import {
  getWorksheetLocalColumns,
  type StatusCorrection,
  type WorksheetRecordRow,
  type WorksheetRecordValues,
  type WorksheetSummary,
} from '../../shared/worksheets/worksheets.ts'
import { salaryApi } from '../bridge.ts'
import { confirmDeed, errorMessage, showError, showToast } from '../kit/index.ts'
import { worksheetDisplayName } from '../state/index.ts'
import { activeWorksheet, deselect, loadWorksheetRecords } from './page-state.ts'
import { withProgress } from './progress.ts'
import { type BatchChange, idsOf } from './selection.ts'

/** What the user does with the records of the worksheet shown. */

interface RecordForm {
  isOpen: boolean
  isSaving: boolean
  /** Absent for a new record. */
  row?: WorksheetRecordRow
}

/** What was done; as a note where that is not quite what the user wanted. */
type Outcome = string | { note: string }
type Deed = (worksheet: WorksheetSummary, report: (text: string) => void) => Promise<Outcome>
const NOTE_SHOWN_MS = 12_000

export const recordForm = reactive<RecordForm>({ isOpen: false, isSaving: false })

export function openRecordForm(row?: WorksheetRecordRow): void {
  Object.assign(recordForm, { isOpen: true, row })
}

export async function saveRecord(values: WorksheetRecordValues): Promise<void> {
  const { row } = recordForm
  await change('保存失败', async (worksheet) => {
    recordForm.isSaving = true
    try {
      const status = row
        ? await updateRecord(worksheet, row, values)
        : (await salaryApi.createWorksheetRecord(worksheet.worksheetId, values)).status
      recordForm.isOpen = false
      const done = row ? '已更新' : '已新增'
      return status ? { note: `${done}。${describeStatusCorrection(status)}` } : done
    } finally {
      // Not later: while the worksheet is read again, the next form may be open, or being saved.
      recordForm.isSaving = false
    }
  })
}

async function updateRecord(
  worksheet: WorksheetSummary,
  row: WorksheetRecordRow,
  values: WorksheetRecordValues,
) {
  const { worksheetId } = worksheet
  const changes = changedFields(row, values)
  if (!Object.keys(changes).length) return undefined
  const opened = fieldsOf(row, Object.keys(changes))
  const answer = await salaryApi.updateWorksheetRecord(worksheetId, row.id, changes, opened)
  const { newer, status } = answer
  if (!newer) return status
  // The next save is made with this in sight.
  recordForm.row = { ...row, ...newer }
  const columns = getWorksheetLocalColumns(worksheet)
  const nameOf = (field: string) => columns.find((one) => one.columnName === field)?.name ?? field
  throw new Error(describeNewerFields(newer, nameOf))
}

export async function deleteRecord(row: WorksheetRecordRow): Promise<void> {
  const [recordId] = idsOf([row])
  const message = ['确定删除该条记录吗？', row.姓名 && `姓名：${row.姓名}`]
    .filter(Boolean)
    .join('\n')
  if (!recordId) return
  const question = { title: '删除确认', message, deed: '删除' }
  await remove(question, '删除失败', async ({ worksheetId }) => {
    await salaryApi.deleteWorksheetRecord(worksheetId, recordId)
    deselect([recordId])
    return '已删除'
  })
}

export async function deleteRecords(recordIds: number[]): Promise<void> {
  const message = `确定删除选中的 ${recordIds.length} 条记录吗？`
  const question = { title: '批量删除', message, deed: '删除' }
  await remove(question, '批量删除失败', async ({ worksheetId }) => {
    const { affectedRows } = await salaryApi.deleteWorksheetRecords(worksheetId, recordIds)
    deselect(recordIds)
    return `已删除 ${affectedRows} 条`
  })
}

export async function clearWorksheet(): Promise<void> {
  const name = worksheetDisplayName(activeWorksheet.value?.name ?? '')
  const message = `确定清空「${name}」表的所有数据吗？此操作不可撤销。`
  const question = { title: '清空本表', message, deed: '清空' }
  await remove(question, '清空失败', async ({ worksheetId }) => {
    const { affectedRows } = await salaryApi.clearWorksheet(worksheetId)
    return `已清空 ${affectedRows} 行`
  })
}

/** One record after the other; those before a failure stay changed. */
export async function changeRecords({ recordIds, column, value }: BatchChange): Promise<void> {
  const count = recordIds.length
  let corrected = 0
  await change('批量更新失败', async ({ worksheetId }, report) => {
    for (const [done, recordId] of recordIds.entries()) {
      report(`正在更新第 ${done + 1} 行，共 ${count} 行`)
      try {
        const changes = { [column]: value }
        const { status } = await salaryApi.updateWorksheetRecord(worksheetId, recordId, changes)
        if (status) corrected += 1
      } catch (error) {
        if (done === 0) throw error
        await loadWorksheetRecords()
        const reason = errorMessage(error, '批量更新失败')
        throw new Error(`前 ${done} 行已更新，其余 ${count - done} 行未改：${reason}`)
      }
    }
    if (!corrected) return `已批量更新 ${count} 行的「${column}」`
    const note = `${corrected} 行的「${column}」没有改成“${value}”：它按证件号码由“在职工资”“退休工资”和“其他工资”决定，请在那里录入或移出这些人员`
    return { note }
  })
}

/** Does what was asked for, says so and shows the worksheet as it is afterwards. */
export async function change(
  failure: string,
  deed: Deed,
  worksheet = activeWorksheet.value,
): Promise<void> {
  if (!worksheet) return
  try {
    const done = await withProgress('正在处理，请稍候', (report) => deed(worksheet, report))
    if (typeof done === 'string') showToast('success', done)
    else showToast('warning', done.note, NOTE_SHOWN_MS)
    await loadWorksheetRecords()
  } catch (error) {
    showError(error, failure)
  }
}

function describeStatusCorrection({ given, stored }: StatusCorrection): string {
  const wayOn =
    stored === '调出'
      ? `“${given}工资”中没有此人的证件号码。号码有误或没有填的，请改正；还没有录入的，请到那里录入，人员状态会自动变为“${given}”`
      : `此人还在“${stored}工资”中，从那里移出后，人员状态会自动改变`
  return `人员状态是“${stored}”，不是“${given}”：${wayOn}`
}

/** Only from the worksheet that the question is about: another one may be on view at its answer. */
async function remove(
  question: { title: string; message: string; deed: string },
  failure: string,
  deed: Deed,
): Promise<void> {
  const worksheet = activeWorksheet.value
  if (await confirmDeed({ ...question, isRemoval: true })) await change(failure, deed, worksheet)
}
