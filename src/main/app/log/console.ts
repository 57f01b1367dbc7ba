import { type LogLevel, writeLog } from './log.ts'

const LEVELS = { log: 'info', info: 'info', warn: 'warn', error: 'error' } as const

/** From now on console output and failures that nobody caught reach the daily log as well. */
export function mirrorConsole() {
  const printError = console.error.bind(console)
  for (const [method, level] of Object.entries(LEVELS)) mirror(method as keyof typeof LEVELS, level)

  process.on('uncaughtException', (error) => {
    writeLog('fatal', 'uncaughtException', error)
    printError('[uncaughtException]', error)
  })
  process.on('unhandledRejection', (reason) => {
    writeLog('error', 'unhandledRejection', reason)
    printError('[unhandledRejection]', reason)
  })
}

function mirror(method: keyof typeof LEVELS, level: LogLevel) {
  const print = console[method].bind(console)
  console[method] = (...parts: unknown[]) => {
    writeLog(level, 'console', ...parts)
    print(...parts)
  }
}
