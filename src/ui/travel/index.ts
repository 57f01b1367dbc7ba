/*
 * Offers the travel list as an async component, whose code is loaded when it is first rendered.
 */
import { defineAsyncComponent } from 'vue'

export const TravelReimbursementList = defineAsyncComponent(
  () => import('./TravelReimbursementList.vue'),
)
