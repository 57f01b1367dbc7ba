/*
 * Writes a shortcut file through the shell's COM object. The fields are set on one interface, and
 * a second one of the same object, asked for by its id, then saves them, so saving has to come
 * last. The numbers given to `comMethod` are places in an interface's method table.
 */
import type { Shortcut } from '../../types.ts'
import { comMethod, createObject, guid, received } from './com.ts'

const SHELL_LINK = [
  '00021401-0000-0000-c000-000000000046',
  '000214f9-0000-0000-c000-000000000046',
] as const
const STORED_FILE = '0000010b-0000-0000-c000-000000000046'

const findInterface = comMethod(0, 'void *', '_Out_ void **')
const setDescription = comMethod(7, 'str16')
const setWorkingFolder = comMethod(9, 'str16')
const setTarget = comMethod(20, 'str16')
const save = comMethod(6, 'str16', 'int')

export function writeShortcut(file: string, shortcut: Shortcut) {
  const { target, workingFolder = '', description = '' } = shortcut
  const link = createObject(SHELL_LINK)
  setTarget(link, target)
  setWorkingFolder(link, workingFolder)
  setDescription(link, description)
  save(
    received((stored) => findInterface(link, guid(STORED_FILE), stored)),
    file,
    1,
  )
}
