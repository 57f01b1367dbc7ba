export const SALARY_EXPORT_BOX = { id: 'salary-export-status' }
