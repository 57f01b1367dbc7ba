/** The process behind `startTestCore`: the real core on a scripted shell, led by messages. */

import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { now, setNow } from '../../src/main/app/clock.ts'
import type { SqlValue } from '../../src/main/app/database/connection.ts'
import { getDatabase } from '../../src/main/app/database/index.ts'
import { appInstance } from '../../src/main/app/instance/index.ts'
import { startProgram } from '../../src/main/start.ts'
import type { CoreCall, CoreMessage, CoreSettings } from './core.ts'
import { createScriptedShell, type DialogAnswer } from './scripted-shell.ts'

const settings: CoreSettings = JSON.parse(process.env.TEST_CORE_SETTINGS ?? '{}')
if (settings.now) setNow(new Date(settings.now))

let hasQuit = false
const shell = createScriptedShell({
  ...settings,
  onAction(action) {
    hasQuit ||= action.kind === 'quit'
    tell(action, () => {
      if (action.kind === 'quit') process.exit()
    })
  },
})

const calls: Record<string, (...values: never[]) => unknown> = {
  request: shell.request,
  queueDialogs: (answers: DialogAnswer[]) => shell.queueDialogs(answers),
  setNow: (text: string) => setNow(new Date(text)),
  stop: () => shell.quit(),

  async sql(text: string, parameters: SqlValue[]) {
    return (await getDatabase()).all(text, parameters)
  },

  log() {
    const day = now()
    const date = [day.getFullYear(), day.getMonth() + 1, day.getDate()]
      .map((part) => String(part).padStart(2, '0'))
      .join('-')
    const file = join(appInstance().dataRoot, 'logs', `main-${date}.log`)
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  },
}

process.on('disconnect', () => process.exit())
process.on('message', async ({ id, name, values }: CoreCall) => {
  try {
    tell({ kind: 'answer', id, value: await calls[name](...(values as never[])) })
  } catch (error) {
    tell({ kind: 'answer', id, error: error instanceof Error ? error.message : String(error) })
  }
})

await startProgram(shell)
if (!hasQuit) tell({ kind: 'ready', instance: appInstance() })

function tell(message: CoreMessage, sent = () => {}) {
  if (process.connected) process.send?.(message, undefined, undefined, sent)
  else sent()
}
