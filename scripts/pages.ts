import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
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
/** What the sources held when the pages were built, and how the disk described them then. */
const FINGERPRINT_FILE = 'sources.sha256'
const STAMP_FILE = 'sources.stamp'

/** Builds the pages when their sources have changed; one process at a time does. */
export async function preparePages() {
  if (await arePagesFresh()) return
  const endTurn = await takeTurn()
  try {
    if (!(await arePagesFresh())) await buildPages()
  } finally {
    endTurn()
  }
}

/**
 * Not by which is newer: a clock that is behind would keep the old pages for ever. A folder that was
 * only copied has new times but the same sources.
 */
async function arePagesFresh() {
  const stamp = await stampOfSources()
  if (stamp === (await readBuilt(STAMP_FILE))) return true
  if ((await fingerprintOfSources()) !== (await readBuilt(FINGERPRINT_FILE))) return false
  // Only spares the next start the reading, and the user may not be allowed to write here.
  await writeFile(join(built, STAMP_FILE), stamp).catch(() => {})
  return true
}

function readBuilt(name: string) {
  return readFile(join(built, name), 'utf8').catch(() => '')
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

async function buildPages() {
  if (project.includes('#'))
    throw new Error(`程序所在文件夹的路径不能含有“#”，请把程序移到别的文件夹：${project}`)
  // Taken first: what is edited during the build makes the pages old again.
  const stamp = await stampOfSources()
  const fingerprint = await fingerprintOfSources()
  const { build } = await import('vite')
  const fresh = join(cache, 'pages')
  await build({
    configFile: join(project, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: fresh },
  })
  await writeFile(join(fresh, FINGERPRINT_FILE), fingerprint)
  await writeFile(join(fresh, STAMP_FILE), stamp)
  // Swapped in whole: a running program never meets half of the pages.
  const old = `${fresh}-old`
  await rm(old, { recursive: true, force: true })
  if (existsSync(built)) renamePatiently(built, old)
  renamePatiently(fresh, built)
  await rm(old, { recursive: true, force: true })
}

/** By the time too at which the disk got a file: unpacked from an archive it keeps its own. */
async function stampOfSources() {
  const lines = (await sourcePaths()).map(async (path) => {
    const { size, mtimeMs, ctimeMs } = await stat(join(project, path))
    return [path, size, mtimeMs, ctimeMs].join()
  })
  return createHash('sha256')
    .update((await Promise.all(lines)).sort().join('\n'))
    .digest('hex')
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
