/**
 * `node scripts/run.js start` runs scripts/start.ts, and so on for the other tasks. Only this file
 * and debian.js must work before anything is installed, on the machine's own Node.js: they install
 * the packages, among them the Node.js that runs everything else.
 */

import { spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { fileURLToPath } from 'node:url'
import { installDebianPackages } from './debian.js'

const project = dirname(dirname(fileURLToPath(import.meta.url)))
const isWindows = process.platform === 'win32'
const runtimePackage = `node_modules/node-${isWindows ? 'win' : process.platform}-${process.arch}`
const runtime = join(project, runtimePackage, 'bin', isWindows ? 'node.exe' : 'node')

try {
  await main()
} catch (error) {
  console.error(error.message)
  process.exitCode = 1
}

async function main() {
  const [task, ...values] = process.argv.slice(2)
  if (!arePackagesInstalled()) await installPackages()
  // Windows may write the drive's letter now large, now small.
  if (!relative(realpathSync(process.execPath), realpathSync(runtime))) {
    const { run } = await import(`./${task}.ts`)
    process.exitCode = await run(values)
  } else {
    prepareRuntime()
    process.exitCode = await ended(spawn(runtime, process.argv.slice(1), { stdio: 'inherit' }))
  }
}

/** npm keeps its own record of what it has installed. */
function arePackagesInstalled() {
  if (!existsSync(runtime)) return false
  const wanted = Object.entries(readPackages('package-lock.json'))
  const installed = readPackages('node_modules/.package-lock.json')
  return wanted.every(
    ([path, { version, ...systems }]) =>
      !path || !isForThisSystem(systems) || installed[path]?.version === version,
  )
}

/**
 * What needs compiled code comes as an optional package for each system. npm skips one that it can't
 * download or use without a word, though the program needs it.
 */
function isForThisSystem({ os, cpu, libc }) {
  const fits = (wanted, own) => !wanted || [wanted].flat().includes(own)
  return fits(os, process.platform) && fits(cpu, process.arch) && fits(libc, 'glibc')
}

function readPackages(file) {
  try {
    return JSON.parse(readFileSync(join(project, file), 'utf8')).packages
  } catch {
    return {}
  }
}

async function installPackages() {
  const { npm_execpath: npm, npm_node_execpath: node = process.execPath } = process.env
  if (!npm) throw new Error('程序组件尚未安装，请用 npm start 启动')
  if (!readPackages('package-lock.json')[runtimePackage])
    throw new Error(`程序不支持这台电脑的系统（${process.platform} ${process.arch}）`)
  if (!canInstall(spawnSync(node, ['--version'], { encoding: 'utf8' }).stdout))
    throw new Error(
      '程序组件还没有装全，这台电脑的 Node.js 太旧，不能安装它们。请先安装 Node.js 22.12 或更新的版本，再重新启动程序',
    )
  console.log('正在安装程序组件，第一次需要几分钟……')
  // No package needs its script, and npm would run one with our runtime before that is prepared.
  const options = ['--ignore-scripts', '--no-save', '--no-audit', '--no-fund', '--loglevel=error']
  const install = spawn(node, [npm, 'install', ...options], { cwd: project, stdio: 'inherit' })
  if ((await ended(install)) || !arePackagesInstalled())
    throw new Error('程序组件没有装好，请确认网络已连接、磁盘还有空间，然后重试')
}

/** The page builder's versions, as in package.json: for any other, npm leaves its compiled code out. */
function canInstall(nodeVersion) {
  const [major, minor] = nodeVersion.slice(1).split('.').map(Number)
  return major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)
}

function prepareRuntime() {
  const canRun = () => spawnSync(runtime, ['--version']).status === 0
  // Always on Windows, where a program that is running can't be replaced by a newer one.
  if (isWindows) hideRuntimeFromNpm()
  if (canRun()) return
  // The smallest Linux installations lack a library that it needs.
  installDebianPackages(['libatomic1'])
  if (canRun()) return
  hideRuntimeFromNpm()
  throw new Error(
    isWindows
      ? `程序自带的 Node.js 不能运行。请确认系统是 64 位的 Windows 10 或更新的版本、杀毒软件没有拦截“${runtime}”，然后重新启动程序`
      : '系统缺少 libatomic。请安装它（Debian：sudo apt install libatomic1），然后重新启动程序',
  )
}

/** npm takes it for the machine's own; one that is missing or can't run would fail without a word. */
function hideRuntimeFromNpm() {
  for (const name of ['node', 'node.cmd', 'node.ps1'])
    rmSync(join(project, 'node_modules/.bin', name), { force: true })
}

/** Passes on what should end this process; answers the other one's exit code. */
async function ended(child) {
  // Windows tells every process of a terminal by itself, and `kill` would leave no time to close.
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => isWindows || child.kill(signal))
  const [code] = await once(child, 'exit')
  return code ?? 1
}
