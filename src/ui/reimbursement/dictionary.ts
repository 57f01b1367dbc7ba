/** What the pages of the bank accounts and of the subjects do alike. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import { openEnvelope } from '../../shared/reimbursement/envelope.ts'
import type { DictionaryTable, StoredRow, TableRow } from '../../shared/reimbursement/tables.ts'
import { api } from '../bridge.ts'
import { latestOnly, showToast } from '../kit/index.ts'
import { hasPermission, refreshKey } from '../state/index.ts'
import { watchSyncChanges } from '../sync/index.ts'
import { reasonOf, succeeds } from './failures.ts'

interface DictionaryNames {
  label: string
  table: DictionaryTable
  repoName: string
}

export type Dictionary<Row extends StoredRow> = ReturnType<typeof useDictionary<Row>>

/** Begins to load at once, and loads again after each of its own writes. */
export function useDictionary<Row extends StoredRow>({ label, table, repoName }: DictionaryNames) {
  /** Absent until the first load has succeeded. */
  const rows = shallowRef<Row[]>()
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

  /** Without an id the row is new. Answers whether it is stored. */
  async function save(id: number | undefined, values: TableRow): Promise<boolean> {
    const deed = id === undefined ? '新增' : '更新'
    const write = () =>
      id === undefined ? api.crud.insert(repoName, values) : api.crud.update(repoName, id, values)
    if (!(await succeeds(`${deed}失败`, async () => openEnvelope(await write())))) return false
    showToast('success', `${deed}成功`)
    void load()
    return true
  }

  function remove(id: number) {
    return succeeds('删除失败', async () => {
      openEnvelope(await api.crud.delete(repoName, id))
      showToast('success', '已删除')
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
  watch(refreshKey, load, { immediate: true })
  watchSyncChanges(() => true, load, console.warn)
  return reactive({
    label,
    table,
    rows,
    loadFailure,
    isExporting,
    canEdit,
    load,
    save,
    remove,
    exportAndOpen,
  })
}
