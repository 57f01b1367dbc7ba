/*
 * The code of the monthly payroll page is loaded only when the page is first rendered.
 */
import { defineAsyncComponent } from 'vue'

export const MonthlyPayrollPage = defineAsyncComponent(() => import('./MonthlyPayrollPage.vue'))
