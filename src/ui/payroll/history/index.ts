/*
 * The code of each history page is loaded only when that page is first rendered.
 */
import { defineAsyncComponent } from 'vue'

export const HistorySalaryPage = defineAsyncComponent(() => import('./HistorySalaryPage.vue'))
export const PerformancePayrollPage = defineAsyncComponent(
  () => import('./PerformancePayrollPage.vue'),
)
