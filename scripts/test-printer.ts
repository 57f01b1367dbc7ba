/*
 * Starts a private cupsd in a temporary folder and registers a default queue whose output goes to
 * /dev/null. The caller gets the socket, to pass on as CUPS_SERVER, and the folder where job files
 * stay readable after printing. Both last until this process exits.
 */
import { spawn, spawnSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { eventually } from '../tests/support/waiting.ts'
import { installDebianPackages } from './debian.js'

/** A print system of its own with one printer, which only keeps what it is sent. */
export async function startPrinter() {
  if (!existsSync('/usr/sbin/cupsd')) installDebianPackages(['cups-daemon', 'cups-client'])
  const home = mkdtempSync(join(tmpdir(), 'payroll-printer-'))
  const [socket, jobs] = [join(home, 'socket'), join(home, 'jobs')]
  const write = (name: string, lines: readonly string[]) => {
    const file = join(home, name)
    writeFileSync(file, `${lines.join('\n')}\n`)
    return file
  }
  mkdirSync(jobs)
  const settings = write('cupsd.conf', [
    `Listen ${socket}`,
    'Browsing No',
    'PreserveJobFiles Yes',
    '<Location />',
    'Allow all',
    '</Location>',
    '<Policy default>',
    '<Limit All>',
    'Order allow,deny',
    'Allow all',
    '</Limit>',
    '</Policy>',
  ])
  // Without `FileDevice`, cupsd would refuse the `file:/dev/null` queue added below.
  const files = write('cups-files.conf', [
    'FileDevice Yes',
    `RequestRoot ${jobs}`,
    ...['ServerRoot', 'CacheDir', 'StateDir', 'TempDir'].map((name) => `${name} ${home}`),
    ...['AccessLog', 'ErrorLog', 'PageLog'].map((name) => `${name} stderr`),
  ])
  const cups = spawn('/usr/sbin/cupsd', ['-f', '-c', settings, '-s', files], { stdio: 'ignore' })
  cups.unref()
  // An exit handler can't await anything, so it makes do with synchronous calls.
  process.on('exit', () => {
    cups.kill('SIGKILL')
    rmSync(home, { recursive: true, force: true })
  })

  const env = { ...process.env, CUPS_SERVER: socket }
  const setUp = (...values: string[]) => spawnSync('lpadmin', values, { env }).status === 0
  // The spawn returns before cupsd listens, so lpadmin is repeated until it succeeds; the default
  // can be set after that without another wait.
  await eventually(() => setUp('-p', 'voucher', '-E', '-v', 'file:/dev/null'))
  setUp('-d', 'voucher')
  return { socket, jobs }
}
