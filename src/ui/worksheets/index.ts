import { defineAsyncComponent } from 'vue'

export {
  activeWorksheet,
  closeWorksheet,
  loadWorksheetRecords,
  showWorksheet,
} from './page-state.ts'
export { loadWorkflows, workflows } from './workflows.ts'

export const WorksheetPage = defineAsyncComponent(() => import('./WorksheetPage.vue'))
