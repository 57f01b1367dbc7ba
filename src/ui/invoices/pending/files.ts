/** The files of the import folder that are not registered yet. */

import { computed, reactive, shallowRef } from 'vue'
import type { PendingFileItem } from '../../../shared/invoices/intake.ts'
import { api } from '../../bridge.ts'
import { showToast } from '../../kit/index.ts'
import { reasonOf } from '../../reimbursement/index.ts'
import { answerOf, quietly } from '../requests.ts'

export type PendingFileEntry = Readonly<
  Pick<PendingFileItem, 'path' | 'name'> &
    Partial<PendingFileItem> & {
      /** Only its record is left. */
      missing?: boolean
      /** Why it could not be deleted. */
      deletionFailure?: string
    }
>

export type PendingInvoiceFiles = ReturnType<typeof usePendingInvoiceFiles>

export function usePendingInvoiceFiles() {
  const pendingFiles = shallowRef<readonly PendingFileEntry[]>([])
  const pendingSelected = shallowRef<ReadonlySet<string>>(new Set())
  const selectedFiles = computed(() =>
    pendingFiles.value.filter(({ path }) => pendingSelected.value.has(path)),
  )
  const pendingAllSelected = computed(
    () =>
      selectedFiles.value.length > 0 && selectedFiles.value.length === pendingFiles.value.length,
  )
  const pendingSomeSelected = computed(
    () => selectedFiles.value.length > 0 && !pendingAllSelected.value,
  )

  function setPendingFiles(files: readonly PendingFileEntry[]) {
    pendingFiles.value = files
  }

  function prependPendingFile(file: PendingFileEntry) {
    setPendingFiles([file, ...pendingFiles.value.filter(({ path }) => path !== file.path)])
  }

  function updatePendingFile(path: string, changes: Partial<PendingFileEntry>) {
    setPendingFiles(pendingFiles.value.map((it) => (it.path === path ? { ...it, ...changes } : it)))
    return pendingFiles.value.find((file) => file.path === path)
  }

  /** Its record goes too, or the entry would be back at the next start as a deleted file. */
  async function removePendingFile(path: string) {
    setPendingFiles(pendingFiles.value.filter((file) => file.path !== path))
    togglePendingSelect(path, false)
    await quietly(api.invoice.removePendingFile(path))
  }

  /** A file that cannot be removed now is known as a duplicate when its turn comes again. */
  async function removeRegisteredFile(path: string) {
    await quietly(api.invoice.removeFromWatch(path))
    await removePendingFile(path)
  }

  /** `finding` says of which invoice the file is a duplicate; without it, only a failure is told. */
  async function setAsideDuplicate(path: string, finding?: string) {
    const answer = await answerOf(api.invoice.quarantineFromWatch(path))
    if (!answer.success)
      return showToast('error', `${finding ?? '已存在重复发票'}。${reasonOf(answer.error)}`)
    if (finding) showToast('warning', `${finding}，已在导入目录内标记为 duplicate`)
    await removePendingFile(path)
  }

  function togglePendingSelect(path: string, isSelected: boolean) {
    const others = [...pendingSelected.value].filter((other) => other !== path)
    pendingSelected.value = new Set(isSelected ? [...others, path] : others)
  }

  function togglePendingSelectAll(isSelected: boolean) {
    pendingSelected.value = new Set(isSelected ? pendingFiles.value.map(({ path }) => path) : [])
  }

  return reactive({
    pendingFiles,
    pendingSelected,
    selectedFiles,
    pendingAllSelected,
    pendingSomeSelected,
    setPendingFiles,
    prependPendingFile,
    updatePendingFile,
    removePendingFile,
    removeRegisteredFile,
    setAsideDuplicate,
    togglePendingSelect,
    togglePendingSelectAll,
    clearPendingSelection: () => togglePendingSelectAll(false),
  })
}
