/*
 * Defers loading the page's component until something first renders it.
 */
import { defineAsyncComponent } from 'vue'

export const TemporaryPayrollPage = defineAsyncComponent(() => import('./TemporaryPayrollPage.vue'))
