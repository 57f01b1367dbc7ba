export { mirrorConsole } from './console.ts'
export { type AuditRecord, writeAuditRecord, writeLog } from './log.ts'
export { appendPushLog, openPushLogFolder } from './push-log.ts'
export { maskSensitiveText, redactForLog } from './redaction.ts'
