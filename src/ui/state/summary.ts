import { computed, ref, shallowRef } from 'vue'
import type { AppSummary, WorksheetSummary } from '../../shared/worksheets/worksheets.ts'
import { salaryApi } from '../bridge.ts'
import { callInBackground, errorMessage, latestOnly } from '../kit/index.ts'

/** What the program knows of its worksheets. */
export const summary = shallowRef<AppSummary>()
export const summaryError = ref('')
/** What is missing until then may still come. */
export const awaitsSummary = computed(() => !summary.value && !summaryError.value)

const reads = latestOnly()

export async function loadAppSummary(): Promise<void> {
  const isLatest = reads.begin()
  try {
    const answer = await callInBackground(salaryApi.getSummary)
    if (!isLatest()) return
    summary.value = answer
    summaryError.value = ''
  } catch (error) {
    if (isLatest()) summaryError.value = errorMessage(error, '读取本地数据库失败')
  }
}

export function forgetAppSummary(): void {
  reads.begin()
  summary.value = undefined
  summaryError.value = ''
}

export function worksheetNamed(name: string): WorksheetSummary | undefined {
  return summary.value?.worksheets.find((worksheet) => worksheet.name === name)
}
