import { defineAsyncComponent } from 'vue'

export { default as SalaryAdjustmentActions } from './corrections/SalaryAdjustmentActions.vue'

export const TownshipAllowanceCheckPanel = defineAsyncComponent(
  () => import('./corrections/TownshipAllowanceCheckPanel.vue'),
)
