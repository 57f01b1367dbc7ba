import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { messageOf } from '../../../shared/text.ts'
import { shell } from '../../app/environment.ts'
import { PROGRAM_FOLDER } from './file.ts'

/** A JSON file that whoever installs the program fills with local data; nothing when there is none. */
export function readInstallerData<Content>(fileName: string): Content | undefined {
  const { resources, working } = shell().folders
  const file = [
    resources,
    path.join(working, 'installer', 'resources'),
    path.join(working, 'resources'),
    path.join(path.dirname(working), 'installer', 'resources'),
    path.join(PROGRAM_FOLDER, 'installer', 'resources'),
  ]
    .map((folder) => path.join(folder, fileName))
    .find((candidate) => existsSync(candidate))
  if (!file) return undefined
  try {
    // The decoder drops the byte order mark that a Windows editor may have written.
    return JSON.parse(new TextDecoder().decode(readFileSync(file)))
  } catch (cause) {
    throw new Error(`“${file}”无法读取，请核对其中的格式（${messageOf(cause)}）`, { cause })
  }
}
