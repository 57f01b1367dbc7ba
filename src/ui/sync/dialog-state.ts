/*
 * Holds the reactive state behind the sync dialog and turns its buttons into calls to the core
 * through salaryApi. Questions to the user come first, outside perform, so an open question does
 * not count as a running action. The deeds other than load then go through perform, which admits
 * one action, reports a failure and releases the action at the end. Where conflicts may have
 * changed, showStatus takes over the new status, the conflict list and the count in the standing
 * notice together.
 */
import { computed, reactive } from 'vue'
import type { SyncConflictChoice, SyncConflictView } from '../../shared/sync/conflicts.ts'
import type {
  InitialSyncResult,
  UnifiedSyncRunResult,
  UnifiedSyncStatus,
} from '../../shared/sync/status.ts'
import { salaryApi } from '../bridge.ts'
import { callExclusively, errorMessage, showError, showToast } from '../kit/index.ts'
import {
  CHOICE_WORDS,
  confirmChoice,
  confirmCreation,
  confirmImport,
  confirmRebuild,
} from './questions.ts'
import { notifySyncChanged } from './sync-changed.ts'
import { closeSyncNotice, noteManualSync, noteOpenConflicts } from './sync-notice.ts'

type Action = 'offer' | 'import' | 'sync' | 'media' | 'reset' | `conflict-${number}`

/** The actions that may take minutes. */
const ACTIVITIES: Partial<Record<Action, string>> = {
  offer: '正在创建首次同步包，数据多时需要几分钟…',
  import: '正在导入首次同步包，数据多时需要几分钟…',
  sync: '正在同步数据，请不要拔出摆渡盘…',
  reset: '正在备份并重建同步关系…',
}

/** The data of this PC says nothing of such pushes, so no question will come. */
const REPLACED_PC_ADVICE =
  '本机如果是接替旧电脑的，而旧电脑在最后一次同步之后还推送过，第一次推送前请先到一体化核对，避免重复。'

/** What the sync dialog shows, and what its buttons do. */
export function useSyncDialog() {
  const view = reactive({
    status: undefined as UnifiedSyncStatus | undefined,
    /** Why the status could not be read. */
    failure: '',
    conflicts: [] as SyncConflictView[],
    action: undefined as Action | undefined,
    lastRun: undefined as UnifiedSyncRunResult | undefined,
    /** Of the last pairing or rebuild. */
    successText: '',
    errorText: '',
  })
  // A paired receiver whose baseline is not complete has to go on with its import. Before the
  // first status arrives the empty object makes this false.
  const isImportUnfinished = computed(() => {
    const { paired, baselineRole, baselineStatus } = view.status ?? {}
    return Boolean(paired) && baselineRole === 'receiver' && baselineStatus !== 'complete'
  })
  // Undefined also while 'media' or a conflict action runs, as these have no entry in ACTIVITIES.
  const activity = computed(() => view.action && ACTIVITIES[view.action])

  // Catches its own failure, so perform can await it in a catch block without throwing again. The
  // last status that was read stays on view beside the failure text.
  async function load() {
    try {
      await showStatus(await salaryApi.getUnifiedSyncStatus())
      view.failure = ''
    } catch (error) {
      view.failure = errorMessage(error, '读取同步状态失败')
      showToast('error', view.failure)
    }
  }

  // The status is set before the conflicts are requested: if that request fails, the new status
  // already stands. With no open conflicts the list is emptied without a call.
  async function showStatus(status: UnifiedSyncStatus) {
    view.status = status
    noteOpenConflicts(status.openConflicts)
    view.conflicts = status.openConflicts
      ? await callExclusively(salaryApi.listUnifiedSyncConflicts)
      : []
  }

  /** One at a time: the core would refuse a second one anyway. */
  async function perform(action: Action, fallback: string, work: () => Promise<void>) {
    // No await lies between this check and the assignment, so two quick clicks cannot both get
    // through.
    if (view.action) return
    view.action = action
    try {
      await work()
    } catch (error) {
      // Only a failed pairing leaves its text in the dialog.
      if (action === 'offer' || action === 'import') view.errorText = errorMessage(error, fallback)
      showError(error, fallback)
      // The work may have changed something before it failed, so the status is read anew.
      await load()
    } finally {
      view.action = undefined
      // Sent after a failure too: an import goes in chunks, and those finished before the error
      // stay in the database.
      if (action !== 'media' && action !== 'reset') notifySyncChanged()
    }
  }

  function pair(action: 'offer' | 'import', request: () => Promise<InitialSyncResult>) {
    return perform(action, '首次同步操作失败', async () => {
      view.successText = view.errorText = ''
      const { status, message, canceled } = await callExclusively(request)
      view.status = status
      view.successText = message
      // A cancelled request still delivers its status and message, but neither the advice nor a
      // toast follows.
      if (canceled) return
      if (action === 'import') view.successText += REPLACED_PC_ADVICE
      showToast('success', message)
    })
  }

  async function createPackage() {
    if (await confirmCreation()) await pair('offer', salaryApi.createUnifiedSyncInitialPackage)
  }

  async function importPackage() {
    if (await confirmImport(isImportUnfinished.value))
      await pair('import', salaryApi.importUnifiedSyncInitialPackage)
  }

  function chooseMedia() {
    return perform('media', '选择摆渡目录失败', async () => {
      view.status = await salaryApi.chooseUnifiedSyncMedia()
      if (view.status.mediaPath) showToast('success', `摆渡目录：${view.status.mediaPath}`)
    })
  }

  async function runSync() {
    if (!view.status?.paired) return showToast('warning', '请先创建或导入首次同步包')
    if (!view.status.mediaPath) return showToast('warning', '请先选择摆渡盘目录')
    await perform('sync', '同步数据失败', async () => {
      const run = await callExclusively(salaryApi.runUnifiedSync)
      view.lastRun = run
      // Comes before showStatus, whose request for the conflicts may fail; the notice then already
      // knows the result of the run.
      noteManualSync(run)
      await showStatus(run.status)
      showToast(kindOfRun(run), run.message)
    })
  }

  async function rebuild() {
    if (!(await confirmRebuild())) return
    await perform('reset', '重建首次同步失败', async () => {
      const status = await callExclusively(salaryApi.resetUnifiedSync)
      // showStatus alone would only correct the conflict count and leave old failures and warnings
      // in the notice.
      closeSyncNotice()
      await showStatus(status)
      view.errorText = ''
      view.lastRun = undefined
      view.successText = `本机同步关系已重置，重建前完整备份：${status.lastResetBackupPath}。请在另一端也执行重建，旧同步包另行保留；核对资料后选择完整的一端创建首次同步包。`
      showToast('success', '同步关系已重置，业务数据保持不变')
    })
  }

  // Takes the conflict as the user saw it. Its id and its sequence must both still be listed after
  // the question: seen with sequence 4 and now listed with 5, it is turned down.
  async function resolve(conflict: SyncConflictView, choice: SyncConflictChoice) {
    if (!(await confirmChoice(conflict, choice))) return
    // While the question stood, an automatic run may have brought a version that nobody has seen.
    if (!view.conflicts.some((it) => it.id === conflict.id && it.sequence === conflict.sequence))
      return showToast('warning', '这条冲突刚刚有了变化，请重新核对后再选择')
    await perform(`conflict-${conflict.id}`, '处理同步冲突失败', async () => {
      await showStatus(
        await callExclusively(salaryApi.resolveUnifiedSyncConflict, conflict.id, choice),
      )
      showToast('success', `已${CHOICE_WORDS[choice]}`)
    })
  }

  const deeds = { load, createPackage, importPackage, chooseMedia, runSync, rebuild, resolve }
  return { view, isImportUnfinished, activity, ...deeds }
}

/**
 * A nonzero conflicts or a single warning is enough for 'warning'. A run that throws ends in
 * perform's catch and does not get here.
 */
export function kindOfRun({ conflicts, warnings }: UnifiedSyncRunResult) {
  return conflicts || warnings.length ? 'warning' : 'success'
}
