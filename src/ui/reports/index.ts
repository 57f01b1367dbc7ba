export { default as PivotPage } from './PivotPage.vue'
export { default as StatReportPage } from './StatReportPage.vue'
