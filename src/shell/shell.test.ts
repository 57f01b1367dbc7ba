/*
 * Starts a real shell in child processes and judges it from outside, by what they print and their
 * exit code, since quitting would end the test's own process.
 */
import assert from 'node:assert/strict'
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { text } from 'node:stream/consumers'
import { test } from 'node:test'

/** Runs some lines in a process of their own, with a real shell that can open no window. */
async function endOfProgram(lines: string, output: 'pipe' | 'ignore' = 'pipe') {
  // The child's working folder is this one, so that `./index.ts` resolves from code given on the
  // command line.
  const code = `const { createShell } = await import('./index.ts'); const shell = createShell([]); ${lines}`
  const program = spawn(process.execPath, ['--input-type=module', '-e', code], {
    cwd: import.meta.dirname,
    env: { ...process.env, DISPLAY: ':no-such-display' },
    stdio: ['ignore', output, 'ignore'],
  })
  // Output is read while waiting for the exit; with `ignore` there is no stream and the text is
  // empty.
  const [printed, [exitCode]] = await Promise.all([
    program.stdout ? text(program.stdout) : '',
    once(program, 'exit'),
  ])
  return { printed, exitCode }
}

test('a text that no box can show counts as read only where a terminal keeps it', async () => {
  const tell = `
    const box = { type: 'info', title: '登录密码', message: '246810', buttons: ['已记下'], isPrinted: true }
    await shell.showMessageBox(box).then(() => process.exit(0), () => process.exit(9))`
  const told = await endOfProgram(tell)
  assert.match(told.printed, /246810/)
  assert.equal(told.exitCode, 0)
  // With its output discarded, nobody could have read the password, so the call must fail.
  assert.equal((await endOfProgram(tell, 'ignore')).exitCode, 9)
})

test('the program ends only after its work with Excel', async () => {
  // Saving takes 300 ms and `quit` comes meanwhile. New work is refused at once, yet the saving
  // under way still finishes, hence "refused" before "saved".
  const { printed } = await endOfProgram(`
    const saving = () => new Promise((saved) => setTimeout(saved, 300)).then(() => console.log('saved'))
    void shell.quitAfterExcel(saving)
    shell.quit()
    await shell.quitAfterExcel(saving).catch(() => console.log('refused'))`)
  assert.equal(printed.match(/refused|saved/g)?.join(), 'refused,saved')
})
