/** What the pages of the bank accounts and of the subjects do alike. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { changedFields, describeNewerFields, fieldsOf } from '../../shared/form-changes.ts'
import { reimbursementColumnLabel } from '../../shared/reimbursement/column-labels.ts'
import { openEnvelope } from '../../shared/reimbursement/envelope.ts'
import type { DictionaryTable, StoredRow, TableRow } from '../../shared/reimbursement/tables.ts'
import { api } from '../bridge.ts'
import { latestOnly, showToast } from '../kit/index.ts'
import { hasPermission, refreshKey } from '../state/index.ts'
import { watchSyncChanges } from '../sync/index.ts'
import { reasonOf, succeeds } from './failures.ts'

interface DictionaryOptions<Row> {
  label: string
  table: DictionaryTable
  repoName: string
  /** What the form shows of a row. */
  formOf(row: Row): TableRow
  nameOf(row: Row): string
  isShown(): boolean
}

export type Dictionary<Row extends StoredRow> = ReturnType<typeof useDictionary<Row>>

/** Loads whenever it is shown, for the invoices write these tables too, and after its own writes. */
export function useDictionary<Row extends StoredRow>(options: DictionaryOptions<Row>) {
  const { label, table, repoName, formOf, nameOf, isShown } = options
  /** Absent until the first load has succeeded. */
  const rows = shallowRef<Row[]>()
  /** The row in the form; absent for a new one. */
  const edited = shallowRef<Row>()
  const loadFailure = ref('')
  const isExporting = ref(false)
  const canEdit = computed(() => hasPermission('reimbursement.edit'))
  const loads = latestOnly()

  async function load() {
    const isLatest = loads.begin()
    loadFailure.value = ''
    try {
      const { data } = openEnvelope(await api.crud.findAll(repoName))
      if (isLatest()) rows.value = data as Row[]
    } catch (error) {
      if (isLatest()) loadFailure.value = reasonOf(error)
    }
  }

  /** Of the form's values. Answers whether they are stored. */
  async function save(values: TableRow): Promise<boolean> {
    const row = edited.value
    const deed = row ? '更新' : '新增'
    const write = async () => {
      if (row) await update(row, values)
      else openEnvelope(await api.crud.insert(repoName, values))
    }
    if (!(await succeeds(`${deed}失败`, write))) return false
    showToast('success', `${deed}成功`)
    void load()
    return true
  }

  async function update(row: Row, values: TableRow) {
    const changes = changedFields(formOf(row), values)
    const opened = fieldsOf({ ...row }, [...Object.keys(changes), 'sync_uid'])
    const { newer } = openEnvelope(await api.crud.update(repoName, row.id, changes, opened))
    if (!newer) return
    // The next save is made with this in sight.
    edited.value = { ...row, ...newer }
    throw new Error(describeNewerFields(newer, reimbursementColumnLabel))
  }

  function remove(row: Row) {
    return succeeds('删除失败', async () => {
      openEnvelope(await api.crud.delete(repoName, row.id))
      rows.value = rows.value?.filter(({ id }) => id !== row.id)
      showToast('success', `已删除：${nameOf(row)}`)
      await load()
    })
  }

  async function exportAndOpen() {
    isExporting.value = true
    await succeeds('导出失败', async () => {
      const { count, filePath } = openEnvelope(
        await api.export.dictionary({ tableName: table }),
      ).data
      showToast('success', `已导出 ${count} 条${label}`)
      await succeeds(`未能打开“${filePath}”`, async () =>
        openEnvelope(await api.export.openFile(filePath)),
      )
    })
    isExporting.value = false
  }

  // After a wipe or a sync, the id of a row on screen may be that of another one.
  watch([refreshKey, isShown], () => isShown() && load(), { immediate: true })
  watchSyncChanges(isShown, load, console.warn)
  return reactive({
    label,
    table,
    rows,
    edited,
    loadFailure,
    isExporting,
    canEdit,
    nameOf,
    load,
    save,
    remove,
    exportAndOpen,
  })
}
