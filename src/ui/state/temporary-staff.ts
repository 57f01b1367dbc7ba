import { ref } from 'vue'
import { salaryApi } from '../bridge.ts'
import { callInBackground, latestOnly, showError } from '../kit/index.ts'
import { hasPermission } from './session.ts'

/** Whether the unit has school-hired staff; a setting of the unit, and undefined until it is read. */
export const hasTemporaryStaff = ref<boolean>()

const reads = latestOnly()

export async function loadTemporaryStaffSwitch(): Promise<void> {
  const isLatest = reads.begin()
  if (!hasPermission('payroll.edit')) {
    hasTemporaryStaff.value = false
    return
  }
  try {
    const settings = await callInBackground(salaryApi.getUnitSettings)
    if (isLatest()) hasTemporaryStaff.value = settings.hasTemporaryStaff
  } catch (error) {
    if (isLatest()) showError(error, '读取校聘人员设置失败')
  }
}

export function forgetTemporaryStaffSwitch(): void {
  reads.begin()
  hasTemporaryStaff.value = undefined
}
