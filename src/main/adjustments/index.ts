export { findSalaryBriefHeaderRow } from './salary-brief.ts'
