/*
 * Gives out the invoice list as a component that is loaded when first rendered.
 */
import { defineAsyncComponent } from 'vue'

export const InvoiceList = defineAsyncComponent(() => import('./InvoiceList.vue'))
