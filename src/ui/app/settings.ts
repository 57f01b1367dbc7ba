import { reactive } from 'vue'
import { showError, showToast } from '../kit/index.ts'
import { readImportWatcherStatus } from '../notices/index.ts'
import type { SettingsTabKey } from '../settings/index.ts'
import {
  hasPermission,
  loadTemporaryStaffSwitch,
  raiseRefreshKey,
  worksheetNamed,
} from '../state/index.ts'
import { loadWorksheetRecords } from '../worksheets/index.ts'
import { showLookupWorksheet } from './frame.ts'

/** The frame's side of the settings dialog, for as long as one login lasts. */
export function useSettingsDialog() {
  /** Without a tab it has never been opened, and does not exist yet. */
  const settings = reactive<{ isOpen: boolean; initialTab?: SettingsTabKey }>({ isOpen: false })

  function openSettingsDialog(tab: SettingsTabKey = 'unit') {
    settings.initialTab = tab
    settings.isOpen = true
  }

  async function openWorksheetFromSettings(name: string) {
    const worksheet = worksheetNamed(name)
    if (!worksheet) return showToast('error', `未找到工作表：${name}`)
    if (await showLookupWorksheet(worksheet)) settings.isOpen = false
  }

  return { settings, openSettingsDialog, openWorksheetFromSettings }
}

export async function onSettingsChanged(): Promise<void> {
  raiseRefreshKey()
  if (hasPermission('payroll.edit'))
    await readImportWatcherStatus().catch((error) => showError(error, '读取导入状态失败'))
  await loadTemporaryStaffSwitch()
  await loadWorksheetRecords()
}
