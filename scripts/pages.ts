import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { renamePatiently } from '../src/main/app/files.ts'
import { messageOf } from '../src/shared/text.ts'

const project = resolve(import.meta.dirname, '..')
const built = join(project, 'dist')
const cache = join(project, 'node_modules', '.cache')
const sourceFolders = ['src/ui', 'src/shared', 'resources/page-tips']
const sourceFiles = ['vite.config.ts', 'scripts/portal-scripts.ts', 'package-lock.json']
const FINGERPRINT_FILE = 'sources.sha256'

/** Builds the pages when they are older than their sources; one process at a time does. */
export async function preparePages() {
  if (await arePagesFresh()) return
  const endTurn = await takeTurn()
  try {
    if (!(await arePagesFresh())) await renewPages()
  } finally {
    endTurn()
  }
}

async function arePagesFresh() {
  const builtAt = await stat(join(built, 'index.html')).then(
    ({ mtimeMs }) => mtimeMs,
    () => 0,
  )
  return (await newestChange()) < builtAt
}

/** A database's lock, because the system takes it from a process that is killed. */
async function takeTurn() {
  await mkdir(cache, { recursive: true })
  const lock = new DatabaseSync(join(cache, 'pages.lock'))
  for (;;) {
    try {
      lock.exec('BEGIN EXCLUSIVE')
      return () => lock.close()
    } catch (error) {
      if (!/is locked/.test(messageOf(error))) throw error
      await wait(100)
    }
  }
}

/** A folder that was only copied has new times but the same sources, and needs no build. */
async function renewPages() {
  const startedAt = new Date()
  const fingerprint = await fingerprintOfSources()
  const builtFrom = await readFile(join(built, FINGERPRINT_FILE), 'utf8').catch(() => '')
  if (fingerprint === builtFrom) await utimes(join(built, 'index.html'), startedAt, startedAt)
  else await buildPages(startedAt, fingerprint)
}

async function buildPages(startedAt: Date, fingerprint: string) {
  if (project.includes('#'))
    throw new Error(`程序所在文件夹的路径不能含有“#”，请把程序移到别的文件夹：${project}`)
  const { build } = await import('vite')
  const fresh = join(cache, 'pages')
  await build({
    configFile: join(project, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: fresh },
  })
  await writeFile(join(fresh, FINGERPRINT_FILE), fingerprint)
  // What is edited during the build makes the pages old again.
  await utimes(join(fresh, 'index.html'), startedAt, startedAt)
  // Swapped in whole: a running program never meets half of the pages.
  const old = `${fresh}-old`
  await rm(old, { recursive: true, force: true })
  if (existsSync(built)) renamePatiently(built, old)
  renamePatiently(fresh, built)
  await rm(old, { recursive: true, force: true })
}

/**
 * Folders count too: a deleted file leaves no other trace. By the time at which the disk got them:
 * files unpacked from an archive keep their own, older one.
 */
async function newestChange() {
  const paths = await sourcePaths()
  const changes = await Promise.all(paths.map((path) => stat(join(project, path))))
  return Math.max(...changes.map(({ ctimeMs }) => ctimeMs))
}

async function fingerprintOfSources() {
  const hash = createHash('sha256')
  for (const path of (await sourcePaths()).map((path) => path.replaceAll(sep, '/')).sort()) {
    const file = join(project, path)
    if ((await stat(file)).isFile()) hash.update(`\0${path}\0`).update(await readFile(file))
  }
  return hash.digest('hex')
}

async function sourcePaths() {
  const below = await Promise.all(sourceFolders.map(filesBelow))
  return [...sourceFolders, ...sourceFiles, ...below.flat()]
}

async function filesBelow(folder: string) {
  const names = await readdir(join(project, folder), { recursive: true })
  return names.map((name) => join(folder, name))
}
