import { createHash } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { rm } from 'node:fs/promises'
import { DatabaseSync } from 'node:sqlite'
import { StoredZip } from '../../src/main/backup/stored-zip.ts'

export const BACKUP_DATABASE = 'data/salary-system.sqlite'

/** A line of a backup's list; `changes` make it wrong. */
export function listedFile(
  zipPath: string,
  content: string | Buffer = zipPath,
  changes: object = {},
) {
  const separator = zipPath.indexOf('/')
  return {
    root: zipPath.slice(0, separator),
    relativePath: zipPath.slice(separator + 1),
    zipPath,
    sizeBytes: Buffer.byteLength(content),
    sha256: createHash('sha256').update(content).digest('hex'),
    ...changes,
  }
}

/** Writes a full backup as somebody else could have written it, in its list or against it. */
export async function writeForeignBackup(
  file: string,
  entries: Record<string, string | Buffer>,
  files: object[] = Object.entries(entries).map(([name, content]) => listedFile(name, content)),
  manifest: object = {},
): Promise<string> {
  const format = 'qinghe.salary-system.full-backup'
  const text = JSON.stringify({
    format,
    version: 1,
    contains: { database: true },
    files,
    ...manifest,
  })
  return writeZip(file, { ...entries, 'manifest.json': text })
}

export async function writeZip(file: string, entries: Record<string, string | Buffer>) {
  await rm(file, { force: true })
  const zip = await StoredZip.create(file)
  for (const [name, content] of Object.entries(entries))
    await zip.add(name, new Date(), [Buffer.from(content)])
  await zip.finish()
  await zip.close()
  return file
}

/** Zeroes the first page of a table, as a failing disk does; nobody may have the database open. */
export function damageTable(file: string, table: string) {
  const database = new DatabaseSync(file)
  const { start, size } = database
    .prepare(`
      SELECT (rootpage - 1) * page_size AS start, page_size AS size
      FROM sqlite_schema, pragma_page_size
      WHERE name = ?`)
    .get(table) as { start: number; size: number }
  database.close()
  writeFileSync(file, readFileSync(file).fill(0, start, start + size))
}
