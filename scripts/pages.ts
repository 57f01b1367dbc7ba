import { existsSync } from 'node:fs'
import { mkdir, readdir, rm, stat, utimes } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as wait } from 'node:timers/promises'
import { renamePatiently } from '../src/main/app/files.ts'
import { messageOf } from '../src/shared/text.ts'

const project = resolve(import.meta.dirname, '..')
const built = join(project, 'dist')
const cache = join(project, 'node_modules', '.cache')
const sourceFolders = ['src/ui', 'src/shared', 'resources/page-tips']
const sourceFiles = ['vite.config.ts', 'package-lock.json']

/** Builds the pages when they are older than their sources; one process at a time does. */
export async function preparePages() {
  if (await arePagesFresh()) return
  const endTurn = await takeTurn()
  try {
    if (!(await arePagesFresh())) await buildPages()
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

async function buildPages() {
  const startedAt = new Date()
  if (project.includes('#'))
    throw new Error(`程序所在文件夹的路径不能含有“#”，请把程序移到别的文件夹：${project}`)
  const { build } = await import('vite')
  const fresh = join(cache, 'pages')
  await build({
    configFile: join(project, 'vite.config.ts'),
    logLevel: 'warn',
    build: { outDir: fresh },
  })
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
  const below = await Promise.all(sourceFolders.map(filesBelow))
  const paths = [...sourceFolders, ...sourceFiles, ...below.flat()]
  const changes = await Promise.all(paths.map((path) => stat(join(project, path))))
  return Math.max(...changes.map(({ ctimeMs }) => ctimeMs))
}

async function filesBelow(folder: string) {
  const names = await readdir(join(project, folder), { recursive: true })
  return names.map((name) => join(folder, name))
}
