/*
 * Holds the state behind the pivot page and the actions that change it. Opening a saved table
 * replaces the edited configuration and runs it at once, while saving and deleting reload the list
 * afterwards. Openings and runs each go through their own latest-read guard, which starting a new
 * table abandons. A change arriving by sync reloads the list and refreshes a result on view.
 */
import { computed, ref, shallowRef } from 'vue'
import {
  newPivotConfig,
  type PivotConfigSummary,
  type PivotResult,
} from '../../shared/reports/pivot.ts'
import { salaryApi } from '../bridge.ts'
import {
  confirmDeed,
  errorMessage,
  showError,
  showToast,
  useDeed,
  useLatestRead,
} from '../kit/index.ts'
import { watchSyncChanges } from '../sync/index.ts'

/** The saved pivot tables, the one being edited and its result; it lives as long as the page. */
export function usePivot(sourceWorksheetId?: string) {
  const saved = shallowRef<PivotConfigSummary[]>([])
  const isListing = ref(false)
  const listError = ref('')
  const config = ref(newPivotConfig(sourceWorksheetId))
  const result = shallowRef<PivotResult>()
  const openings = useLatestRead()
  const openingId = ref<number>()
  // During an opening the requested table counts as chosen, before its configuration has arrived;
  // afterwards the edited one decides.
  const chosenId = computed(() => (openings.isRunning.value ? openingId.value : config.value.id))
  const runs = useLatestRead()

  watchSyncChanges(() => true, followSync, console.warn)

  async function list() {
    isListing.value = true
    try {
      // With a source worksheet given, only tables built on it are listed; without one, all are.
      saved.value = (await salaryApi.listPivotConfigs()).filter(
        ({ primaryWorksheetId }) => !sourceWorksheetId || primaryWorksheetId === sourceWorksheetId,
      )
      listError.value = ''
    } catch (error) {
      listError.value = errorMessage(error, '请稍后重试')
    } finally {
      isListing.value = false
    }
  }

  function startNew() {
    // Answers still on their way are given up first, so they cannot land in the blank table.
    openings.abandon()
    runs.abandon()
    config.value = newPivotConfig(sourceWorksheetId)
    result.value = undefined
  }

  async function open(id: number) {
    openingId.value = id
    await openings.run({
      read: () => salaryApi.getPivotConfig(id),
      take(stored) {
        // The other PC has deleted it meanwhile.
        if (!stored) return void list()
        // Puts a fresh object in place before the stored values are copied, so no field of the
        // previous table lingers and its result disappears.
        startNew()
        Object.assign(config.value, stored)
        return run()
      },
      fail: (error) => showError(error, '读取透视表失败'),
    })
  }

  async function run() {
    if (!config.value.primaryWorksheetId) return showToast('warning', '请先选择主表')
    if (!config.value.values.length) return showToast('warning', '请至少选择一个数值字段')
    await runs.run({
      read: () => salaryApi.runPivot(config.value),
      take(answer) {
        result.value = answer
      },
      fail: (error) => showError(error, '透视计算失败'),
    })
  }

  /** The lines being edited stay; a result on view is worked out again. */
  async function followSync() {
    await list()
    if (result.value && config.value.values.length) await run()
  }

  const saving = useDeed('保存失败', async () => {
    // The object is held across the wait. If another table is opened meanwhile, the new id still
    // goes to the one that was saved.
    const edited = config.value
    if (!edited.name.trim()) return showToast('warning', '请输入名称')
    if (!edited.primaryWorksheetId) return showToast('warning', '请先选择主表')
    const { id, createdAt, updatedAt } = await salaryApi.savePivotConfig(edited)
    // Only the fields set by storing are copied back, so edits made during the save are kept.
    Object.assign(edited, { id, createdAt, updatedAt })
    showToast('success', '已保存')
    await list()
  })

  const removing = useDeed('删除失败', async ({ id, name }: PivotConfigSummary) => {
    const question = { title: '确认删除', message: `删除透视表「${name}」？`, deed: '删除' }
    if (!(await confirmDeed({ ...question, isRemoval: true }))) return
    await salaryApi.deletePivotConfig(id)
    showToast('success', '已删除')
    // The editor is emptied only if it shows the deleted table; edits to another one stay.
    if (chosenId.value === id) startNew()
    await list()
  })

  const exporting = useDeed('导出失败', async () => {
    if (!result.value) return showToast('warning', '请先运行透视')
    const written = await salaryApi.exportPivot(
      config.value,
      `${config.value.name || '透视结果'}.xlsx`,
    )
    // No toast appears when the export answers without a result.
    if (written) showToast('success', `已导出 ${written.rowCount} 行`)
  })

  return {
    saved,
    isListing,
    listError,
    config,
    isOpening: openings.isRunning,
    chosenId,
    result,
    isRunning: runs.isRunning,
    list,
    startNew,
    open,
    run,
    saving,
    removing,
    exporting,
  }
}
