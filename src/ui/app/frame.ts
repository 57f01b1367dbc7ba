/** Which module, and what inside it, the window shows. */

import { computed, reactive, ref, shallowRef, watch } from 'vue'
import type { WorksheetSummary } from '../../shared/worksheets/worksheets.ts'
import { showToast } from '../kit/index.ts'
import { initializeSalaryDataInPortal } from '../portal/index.ts'
import {
  APP_MODULES,
  hasTemporaryStaff,
  loadAppSummary,
  loadTemporaryStaffSwitch,
  type ModuleKey,
  session,
  summary,
  visibleModules,
  worksheetNamed,
  worksheetsOfModule,
} from '../state/index.ts'
import { activeWorksheet, showWorksheet } from '../worksheets/index.ts'

type PayrollItem = 'monthly' | 'performance' | 'annualAdjustment' | 'township' | 'historySalary'

/** `lookups` has no tab: it shows a worksheet that was asked for in the settings. */
const chosenModule = ref<ModuleKey | 'lookups'>('integration')
const openedModules = reactive(new Set<ModuleKey>())

export const modules = computed(() => visibleModules(session.value))
/** Never one that the session may not open. */
export const currentModule = computed(
  () =>
    modules.value.find(({ key }) => key === chosenModule.value) ??
    modules.value[0] ??
    APP_MODULES[0],
)
export const moduleWorksheets = computed(() =>
  worksheetsOfModule(currentModule.value, summary.value),
)
export const showsWorksheetPage = computed(
  () => chosenModule.value === 'lookups' || currentModule.value.worksheets.length > 0,
)
export const payrollItem = ref<PayrollItem>('monthly')
/** The one worksheet with a place of its own, in the payroll module. */
export const showsTownshipWorksheet = computed(
  () => !!activeWorksheet.value && activeWorksheet.value === worksheetNamed('乡镇补贴'),
)
/** The school-hired payroll stands in place of a worksheet. */
export const showsTemporaryPayroll = ref(false)
export const temporaryPayrollPage = shallowRef<{
  confirmLeave(): Promise<boolean>
  hasUnsavedChanges: boolean
} | null>(null)
// The switch may be turned on the other PC, and arrive in the middle of an edit.
watch(hasTemporaryStaff, (isOn) => {
  if (isOn || !showsTemporaryPayroll.value) return
  if (temporaryPayrollPage.value?.hasUnsavedChanges)
    showToast('warning', '校聘人员开关已关闭，未保存的编辑仍保留；重新开启后可以继续核对。')
  showsTemporaryPayroll.value = false
})

export function isCurrent(key: ModuleKey): boolean {
  return chosenModule.value !== 'lookups' && currentModule.value.key === key
}

/** Pages are created when first shown, for those who may see them, and then kept. */
export function isOpened(key: ModuleKey): boolean {
  return (
    modules.value.some((module) => module.key === key) && (openedModules.has(key) || isCurrent(key))
  )
}

/** All worksheet modules share one page. */
export function isWorksheetPageOpened(): boolean {
  return (
    showsWorksheetPage.value ||
    modules.value.some(({ key, worksheets }) => worksheets.length > 0 && isOpened(key))
  )
}

/** False when the user stays with what is not saved yet. */
export async function confirmLeaveTemporaryPayroll(): Promise<boolean> {
  return !showsTemporaryPayroll.value || (temporaryPayrollPage.value?.confirmLeave() ?? true)
}

export async function switchModule(key: ModuleKey): Promise<boolean> {
  if (isCurrent(key)) return true
  if (!(await confirmLeaveTemporaryPayroll())) return false
  enterModule(key)
  return true
}

export function switchToPortalModule(): Promise<boolean> {
  return switchModule('integration')
}

export async function initializeSalaryDataViaPortal(): Promise<void> {
  if (!(await initializeSalaryDataInPortal())) return
  await readSummary()
  // It takes minutes: who has gone on to another page stays there.
  if (isCurrent('integration')) enterModule('integrated')
}

/** In every module: all pages rest on the summary, which an unfinished first sync had refused. */
export async function reloadAfterSync(): Promise<void> {
  await Promise.all([readSummary(), loadTemporaryStaffSwitch()])
}

/** What is on view stays; a module without a worksheet gets its first. */
export async function readSummary(): Promise<void> {
  await loadAppSummary()
  if (isCurrent('payroll')) return selectTownshipWorksheet()
  const worksheet = activeWorksheet.value ?? moduleWorksheets.value[0]
  if (showsWorksheetPage.value && worksheet) void showWorksheet(worksheet)
}

export function enterModule(key: ModuleKey): void {
  chosenModule.value = key
  openedModules.add(key)
  showsTemporaryPayroll.value = false
  if (key === 'integrated') void loadTemporaryStaffSwitch()
  if (key === 'payroll') selectTownshipWorksheet()
  const [first] = moduleWorksheets.value
  if (first) void showWorksheet(first)
}

export async function selectModuleWorksheet(worksheet: WorksheetSummary): Promise<void> {
  if (!(await confirmLeaveTemporaryPayroll())) return
  showsTemporaryPayroll.value = false
  void showWorksheet(worksheet)
}

export async function showLookupWorksheet(worksheet: WorksheetSummary): Promise<boolean> {
  if (!(await confirmLeaveTemporaryPayroll())) return false
  chosenModule.value = 'lookups'
  showsTemporaryPayroll.value = false
  void showWorksheet(worksheet)
  return true
}

export function openTemporaryPayroll(): void {
  if (isCurrent('integrated') && hasTemporaryStaff.value) showsTemporaryPayroll.value = true
}

export function selectPayrollSideItem(item: PayrollItem): void {
  payrollItem.value = item
  selectTownshipWorksheet()
}

function selectTownshipWorksheet(): void {
  const township = worksheetNamed('乡镇补贴')
  if (payrollItem.value === 'township' && township) void showWorksheet(township)
}
