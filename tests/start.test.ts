/*
 * Runs the program as real child processes and judges it from outside, by its output and by what
 * `/proc` tells about it, so it needs Linux. `startProgram` records each process for the clean-up
 * and returns handles to wait for a text or the exit. The helpers below it find the descendants of
 * a process, their state and their listening sockets.
 */
import assert from 'node:assert/strict'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { eventually } from './support/waiting.ts'

/** The program as its user starts it, with every process that belongs to it. */

const businessDrive = mkdtempSync(join(tmpdir(), 'start-'))
const started: ChildProcess[] = []
after(async () => {
  // `kill` returns false for a process that has already ended; waiting for its exit would then
  // never finish.
  for (const program of started) if (program.kill()) await once(program, 'exit')
  rmSync(businessDrive, { recursive: true, force: true })
})

test('the program opens no port, runs once, and leaves nothing behind when it is killed', async () => {
  const program = startProgram()
  await program.says('窗口在后台运行')
  // Collected before the kill below, because orphaned processes get another parent and could no
  // longer be found from here.
  const [core, ...others] = processesBelow(program.pid)
  // Without a running browser, the empty list of ports would prove little.
  assert.ok(others.length > 2, 'the browser runs')
  assert.deepEqual([core, ...others].flatMap(openPorts), [])

  const second = startProgram()
  await second.says('程序已经在运行')
  await second.exited

  // SIGKILL cannot be caught, so the core has no chance to end the others itself.
  process.kill(core, 'SIGKILL')
  await program.exited
  await eventually(() => !others.some(isRunning))
})

test('a start that asks for another one is followed by it', async () => {
  // Given twice on purpose: the repetition is what the first start complains about.
  const restore = '--xinchou-restore-file=备份'
  const picture = join(businessDrive, 'window.png')
  const program = startProgram(restore, restore, '--picture', picture)
  await program.says('恢复启动参数重复')
  await program.says('窗口画面已保存')
  const [exitCode] = await program.exited
  assert.equal(exitCode, 0)
  assert.equal(readFileSync(picture).toString('latin1', 1, 4), 'PNG')
})

function startProgram(...values: string[]) {
  const run = join(import.meta.dirname, '../scripts/run.js')
  const env = { ...process.env, DISPLAY: '', WAYLAND_DISPLAY: '', PAYROLL_LOGIN_PASSWORD: '246810' }
  const program = spawn(process.execPath, [run, 'start', ...values], {
    env: { ...env, PAYROLL_BUSINESS_DRIVE: businessDrive },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  started.push(program)
  // Heard from the first moment: a text or the end may come before the test asks for it.
  let output = ''
  let isSilent = false
  program.stdout.setEncoding('utf8').on('data', (chunk) => {
    output += chunk
  })
  // `close` comes only after the output streams have ended, while `exit` may come with text still
  // unread.
  program.on('close', () => {
    isSilent = true
  })
  return {
    pid: program.pid as number,
    exited: once(program, 'exit'),
    async says(text: string) {
      // Waiting also stops at the end of the output, so a missing text fails at once and shows
      // what was said instead.
      await eventually(() => isSilent || output.includes(text))
      assert.ok(output.includes(text), `The program ended without “${text}”: ${output}`)
    },
  }
}

function processesBelow(pid: number): number[] {
  const children = readFileSync(`/proc/${pid}/task/${pid}/children`, 'utf8').split(' ')
  // The list ends with a space, whose empty piece is filtered out. Each child stands before its
  // own descendants.
  return children.filter(Boolean).flatMap((child) => [Number(child), ...processesBelow(+child)])
}

function isRunning(pid: number) {
  try {
    // A zombie still has an entry but no longer runs.
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z ')
  } catch {
    return false
  }
}

function openPorts(pid: number) {
  // State `0A` means listening, and the tenth field is the socket's inode, which the links in
  // `/proc/<pid>/fd` name in the same form.
  const listening = ['tcp', 'tcp6'].flatMap((kind) =>
    readFileSync(`/proc/net/${kind}`, 'utf8')
      .split('\n')
      .map((line) => line.trim().split(/\s+/))
      .filter((fields) => fields[3] === '0A')
      .map((fields) => `socket:[${fields[9]}]`),
  )
  return openFiles(pid).filter((file) => listening.includes(file))
}

/** Nothing for a process that has ended meanwhile. */
function openFiles(pid: number) {
  try {
    return readdirSync(`/proc/${pid}/fd`).map((fd) => readlinkSync(`/proc/${pid}/fd/${fd}`))
  } catch {
    return []
  }
}
