import assert from 'node:assert/strict'
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { startTestCore, type TestCore } from '../../../tests/support/core.ts'
import { Peer } from '../../../tests/support/peer.ts'
import type { CoreSettings } from '../../../tests/support/running-core.ts'
import type { DialogAnswer, ShellAction } from '../../../tests/support/scripted-shell.ts'

const FILES = 100
const UNIT = JSON.stringify({ unitImportCode: '051001', unitFullName: '青禾县第一小学' })
/** In shares of the time that a restore needs alone; all run at once and take longer. */
const MOMENTS = [0.2, 0.5, 0.8, 1.1, 1.4, 1.7, 2, 2.3, 2.6, 3]

test('however a restore is cut short, the next start has all of the old or the new data', async (context) => {
  await using original = await startTestCore()
  await original.login()
  await original.sql(`INSERT INTO app_settings (key, value) VALUES ('unit', ?)`, UNIT)
  await writeState(original, '月底')
  await original.queueDialogs(path.join(original.root, '月底.qhxcbackup'))
  await original.request('backup:create-full')
  await writeState(original, '今天')
  await original.stop()

  const copyForTrial = (name: string) => {
    const root = `${original.root}-${name}`
    cpSync(original.root, root, { recursive: true })
    context.after(() => rmSync(root, { recursive: true, force: true }))
    return root
  }
  const wholeMs = await runRestore(copyForTrial('whole'))
  const states = MOMENTS.map(async (moment) => {
    const root = copyForTrial(`${moment}`)
    await runRestore(root, wholeMs * moment)
    // The way out can be cut short as well.
    await runEmergencyRestore(root, wholeMs * moment)
    return stateAtNextStart(root)
  })
  for (const state of await Promise.all(states)) assert.match(state, /^(今天|月底)$/)
})

/** Many files and the database that all say the same. */
async function writeState(core: TestCore, state: string) {
  await core.sql('DELETE FROM 绩效工资')
  await core.sql('INSERT INTO 绩效工资 (姓名) VALUES (?)', state)
  const folder = path.join(core.instance.dataOutputRoot, '报表')
  mkdirSync(folder, { recursive: true })
  for (let file = 0; file < FILES; file++) writeFileSync(path.join(folder, `${file}.txt`), state)
}

async function readState(core: TestCore): Promise<string> {
  const [{ 姓名: state }] = await core.sql('SELECT 姓名 FROM 绩效工资')
  const folder = path.join(core.instance.dataOutputRoot, '报表')
  const texts = readdirSync(folder).map((name) => readFileSync(path.join(folder, name), 'utf8'))
  assert.deepEqual(texts, Array(FILES).fill(state))
  return state
}

function runRestore(root: string, killAfterMs?: number): Promise<number> {
  const args = [`--xinchou-restore-file=${path.join(root, '月底.qhxcbackup')}`]
  return runCore({ root, args, dialogs: [0] }, killAfterMs)
}

function runEmergencyRestore(root: string, killAfterMs: number): Promise<number> {
  return runCore({ root, dialogs: emergencyAnswers(root) }, killAfterMs)
}

/**
 * Runs the program until it ends or has its window open, and answers how long that took from the
 * user's last yes on; killed `killAfterMs` after it.
 */
async function runCore(settings: CoreSettings, killAfterMs?: number): Promise<number> {
  const core = fork(path.resolve('tests/support/core-process.ts'), {
    // What the killed program leaves goes away with its drive.
    env: { ...process.env, TMPDIR: settings.root, TEST_CORE_SETTINGS: JSON.stringify(settings) },
    serialization: 'advanced',
  })
  let answers = 0
  let confirmedAt = 0
  new Peer(core, {
    started: () => core.kill('SIGKILL'),
    act({ kind }: ShellAction) {
      if (kind !== 'answered' || ++answers < (settings.dialogs?.length ?? 0)) return
      confirmedAt = performance.now()
      if (killAfterMs !== undefined) setTimeout(() => core.kill('SIGKILL'), killAfterMs)
    },
  })
  await once(core, 'exit')
  return performance.now() - confirmedAt
}

async function stateAtNextStart(root: string): Promise<string> {
  await using core = await startTestCore({ root, dialogs: emergencyAnswers(root) })
  return await readState(core)
}

/** A user who is offered the emergency restore takes the safety backup. */
function emergencyAnswers(root: string): DialogAnswer[] {
  const backups = path.join(root, 'qinghe', 'xcjs', 'xcjsdata', 'backups')
  const safetyBackup = readdirSync(backups).find((name) => /^恢复前全量备份.*p$/.test(name))
  return safetyBackup ? [0, path.join(backups, safetyBackup), 0] : []
}
