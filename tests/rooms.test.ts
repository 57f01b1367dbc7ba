/*
 * Checks the imports under `src` against the order of rooms in `tests/rooms.ts`. `importsOf` turns
 * the relative imports of a file into project paths, and `adviseOn` returns a sentence for each
 * one that breaks a rule, or nothing. The first test gathers these sentences over all source
 * files; the second feeds `adviseOn` invented pairs, so that a check which no longer finds
 * anything is noticed.
 */
import assert from 'node:assert/strict'
import { globSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { test } from 'node:test'
import { CORE_ROOMS, PAGE_ROOMS } from './rooms.ts'

const project = path.resolve(import.meta.dirname, '..')
/**
 * One list serves both parts, because imports between `main` and `ui` are refused before positions
 * are compared.
 */
const ROOMS = [
  ...CORE_ROOMS.map((room) => `src/main/${room}`),
  ...PAGE_ROOMS.map((room) => `src/ui/${room}`),
]
/** What each part of `src` may import besides itself. */
const NEIGHBOURS: Record<string, string[]> = {
  main: ['shared', 'shell'],
  ui: ['shared'],
  shell: ['shared'],
  shared: [],
}

test('every import keeps to the order of the rooms', () => {
  const files = globSync('src/**/*.{ts,vue}', { cwd: project })
    .map((file) => file.replaceAll('\\', '/'))
    .filter((file) => !/\.(test|d)\.ts$/.test(file))
  const faults = files.flatMap((file) =>
    importsOf(file).flatMap((target) => {
      const advice = adviseOn(file, target)
      return advice ? `${file} imports ${target}: ${advice}` : []
    }),
  )
  assert.ok(!faults.length, faults.join('\n'))
})

test('the check finds what it is there for', () => {
  const cases: [file: string, target: string, advice: RegExp][] = [
    ['src/main/app/log/log.ts', 'src/main/worksheets/records/index.ts', /lies above/],
    ['src/main/start/ipc.ts', 'src/main/backup/restore.ts', /index\.ts/],
    ['src/ui/app/frame.ts', 'src/main/backup/index.ts', /never imports main/],
    ['src/shared/money.ts', 'src/ui/kit/index.ts', /never imports ui/],
    ['src/main/new/file.ts', 'src/shared/money.ts', /tests\/rooms\.ts/],
  ]
  for (const [file, target, advice] of cases) assert.match(adviseOn(file, target) ?? '', advice)
})

function importsOf(file: string): string[] {
  const text = readFileSync(path.join(project, file), 'utf8')
  // Only specifiers in single quotes that begin with a dot count, so packages are passed over. A
  // query after `?` is cut off.
  return [...text.matchAll(/\b(?:from |import\(?\s*)'(\.[^'?]+)/g)]
    .map(([, target]) => path.posix.join(path.posix.dirname(file), target))
    .filter((target) => target.startsWith('src/') && !target.endsWith('.css'))
}

function adviseOn(file: string, target: string): string | undefined {
  const [part, targetPart] = [file, target].map((name) => name.split('/')[1])
  // The parts are compared first; rooms matter only for imports that this rule lets through.
  if (part !== targetPart && !NEIGHBOURS[part].includes(targetPart))
    return `${part} never imports ${targetPart}. Move what both need into src/shared.`
  if (part === 'shared' || part === 'shell') return
  const [room, targetRoom] = [file, target].map(roomOf)
  if (!room) return 'the file lies in no room. Enter its folder in tests/rooms.ts.'
  if (!targetRoom || targetRoom === room) return
  // A smaller index means higher up, and imports may only point down.
  if (ROOMS.indexOf(targetRoom) < ROOMS.indexOf(room))
    return `${targetRoom} lies above ${room}. Move what is needed down or into src/shared, or the caller up.`
  // Some rooms are single files, such as `src/main/app/files.ts`, and are imported by their own
  // path.
  if (target !== targetRoom && target !== `${targetRoom}/index.ts`)
    return `that file is private. Export the name from ${targetRoom}/index.ts and import it there.`
}

function roomOf(file: string): string | undefined {
  // Thanks to the slash, `src/main/payroll/history` does not claim files of
  // `src/main/payroll/history-sync`.
  return ROOMS.find((room) => file === room || file.startsWith(`${room}/`))
}
