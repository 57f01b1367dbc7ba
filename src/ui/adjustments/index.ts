/*
 * Gives out the adjustment components; the township panel and the annual page load their code when
 * first rendered, SalaryAdjustmentActions with this module.
 */
import { defineAsyncComponent } from 'vue'

export { default as SalaryAdjustmentActions } from './corrections/SalaryAdjustmentActions.vue'

export const TownshipAllowanceCheckPanel = defineAsyncComponent(
  () => import('./corrections/TownshipAllowanceCheckPanel.vue'),
)
export const AnnualAdjustmentPage = defineAsyncComponent(
  () => import('./annual/AnnualAdjustmentPage.vue'),
)
