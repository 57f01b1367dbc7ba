/*
 * Shows the Windows dialog for opening or saving and answers the chosen paths. `chooseFiles`
 * creates the dialog object, sets it up through numbered methods of its table, blocks while the
 * user chooses and then reads the results. Settings must come before `show`, and results exist
 * only after it has answered true. Importing `com.ts` prepares the thread for such objects, so
 * that has happened before the first one is created.
 */
import koffi from 'koffi'
import type { FileFilter, OpenDialog } from '../../types.ts'
import { comMethod, createObject, guid, received } from './com.ts'
import { showOwnerWindow } from './owner-window.ts'

/**
 * A request whose default path is already split into folder and name. `new-file` leads to the save
 * dialog, the other three to the open dialog.
 */
export interface FileChoice extends Omit<OpenDialog, 'chooses' | 'defaultPath'> {
  chooses: 'file' | 'files' | 'folder' | 'new-file'
  /** Where the dialog begins; empty for where it was last. */
  folder: string
  /** The proposed name. */
  name: string
}

koffi.struct('FileKind', { name: 'str16', patterns: 'str16' })
const itemOfPath = koffi
  .load('shell32.dll')
  .func('int SHCreateItemFromParsingName(str16, void *, void *, _Out_ void **)')

const OPEN_DIALOG = [
  'dc1c5a9c-e88a-4dde-a5a1-60f82a20aef7',
  'd57c7288-d4ad-4768-be02-9d969532d960',
] as const
const SAVE_DIALOG = [
  'c0b4e2f3-ba21-4773-8dba-335ec946eb8b',
  '84bccd23-5fde-4cdb-aea4-af64b83d78ab',
] as const
const SHELL_ITEM = '43826d1e-e718-42ee-bc55-a1e261c37bfe'

/**
 * Places count from 0 in the table of the object that is passed. `getAllChosen` fits only the open
 * dialog; `countItems` and `getItem` belong to the list it hands out, and `getItemName` to a
 * single item. A wrong place or object calls some other function with these arguments.
 */
const show = comMethod(3, 'void *')
const setFileKinds = comMethod(4, 'uint32', 'FileKind *')
const setOptions = comMethod(9, 'uint32')
const setFolder = comMethod(12, 'void *')
const setFileName = comMethod(15, 'str16')
const setTitle = comMethod(17, 'str16')
const setConfirmText = comMethod(18, 'str16')
const getChosen = comMethod(20, '_Out_ void **')
const setExtension = comMethod(22, 'str16')
const getAllChosen = comMethod(27, '_Out_ void **')
const countItems = comMethod(7, '_Out_ uint32 *')
const getItem = comMethod(8, 'uint32', '_Out_ void **')
const getItemName = comMethod(5, 'uint32', '_Out_ str16 *')

const FILE_PATH = 0x80058000
/** Only what has a path, and the program's own folder stays as it is. */
const ALWAYS = 0x8 | 0x40
/**
 * `files` is `file` plus 0x200, which allows more than one choice.
 */
const OPTIONS = {
  file: ALWAYS | 0x800 | 0x1000,
  files: ALWAYS | 0x800 | 0x1000 | 0x200,
  folder: ALWAYS | 0x800 | 0x20,
  'new-file': ALWAYS | 0x800 | 0x2,
}

/** Answers the chosen paths, none when cancelled. */
export function chooseFiles(choice: FileChoice): string[] {
  const { chooses, title, filters = [], folder, name, confirmText } = choice
  const dialog = createObject(chooses === 'new-file' ? SAVE_DIALOG : OPEN_DIALOG)
  setOptions(dialog, OPTIONS[chooses])
  setTitle(dialog, title)
  setFileName(dialog, name)
  if (confirmText) setConfirmText(dialog, confirmText)
  // Choosing a folder needs no file kinds. For `xlsx` and `xls` the added extension is `xlsx`; a
  // leading `*` adds none.
  if (filters.length && chooses !== 'folder') {
    setFileKinds(dialog, filters.length, filters.map(fileKind))
    // Added to a name that is typed without one.
    if (filters[0].extensions[0] !== '*') setExtension(dialog, filters[0].extensions[0])
  }
  if (folder) beginIn(dialog, folder)
  // A cancelled dialog has no result, and asking for one would throw.
  if (!show(dialog, showOwnerWindow())) return []

  if (chooses === 'new-file') return [pathOf(received((item) => getChosen(dialog, item)))]
  // A single file or folder also comes as a list, here of one item.
  const chosen = received((items) => getAllChosen(dialog, items))
  const count = received<number>((number) => countItems(chosen, number))
  return Array.from({ length: count }, (_, index) =>
    pathOf(received((item) => getItem(chosen, index, item))),
  )
}

function fileKind({ name, extensions }: FileFilter) {
  // `xlsx` and `xls` become `*.xlsx;*.xls`.
  return { name, patterns: extensions.map((extension) => `*.${extension}`).join(';') }
}

/** A folder that is not there leaves the dialog where it was last. */
function beginIn(dialog: bigint, folder: string) {
  const place = [null]
  // The result is compared here and not passed through `comMethod`, which would throw for a
  // missing folder.
  if (itemOfPath(folder, null, guid(SHELL_ITEM), place) === 0) setFolder(dialog, place[0])
}

function pathOf(item: bigint): string {
  return received<string>((path) => getItemName(item, FILE_PATH, path))
}
