export { mirrorConsole, writeToLogOnly } from './console.ts'
export { localTime, writeAuditRecord, writeLog } from './log.ts'
export { appendPushLog, openPushLogFolder } from './push-log.ts'
