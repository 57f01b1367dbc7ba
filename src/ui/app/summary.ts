import { ref, shallowRef } from 'vue'
import type { AppSummary, WorksheetSummary } from '../../shared/worksheets.ts'
import { salaryApi } from '../bridge.ts'
import { errorMessage } from '../kit/index.ts'

/** What the program knows of its worksheets. */
export const summary = shallowRef<AppSummary>()
export const summaryError = ref('')

export async function loadAppSummary(): Promise<void> {
  try {
    summary.value = await salaryApi.getSummary()
    summaryError.value = ''
  } catch (error) {
    summaryError.value = errorMessage(error, '读取本地数据库失败')
  }
}

export function worksheetNamed(name: string): WorksheetSummary | undefined {
  return summary.value?.worksheets.find((worksheet) => worksheet.name === name)
}
