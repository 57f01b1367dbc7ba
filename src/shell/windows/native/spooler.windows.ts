/*
 * Takes a form through real Windows printing: the printer is listed, chosen in the system's dialog
 * and sent a PDF, and the file that the print system stored is checked for its size. It needs a
 * default printer named voucher as the only one, and the folder in PRINTED_JOBS.
 */
import assert from 'node:assert/strict'
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { emptyPage } from '../../../../tests/support/printers.ts'
import { eventually } from '../../../../tests/support/waiting.ts'
import { pressIn } from '../../../../tests/support/windows-keys.ts'
import { windowsPrinters } from '../printers.ts'

/** Where the print system of `npm run test:windows` keeps what it was sent. */
const { PRINTED_JOBS = '' } = process.env

test('the printer that the user chooses gets the form at its true size', async () => {
  const printers = await windowsPrinters.list()
  assert.deepEqual(
    printers.map(({ name, isDefault }) => [name, isDefault]),
    [['voucher', true]],
  )
  // The dialog waits for a key, so both have to run together; awaiting the choice first would
  // never end.
  const [choice] = await Promise.all([windowsPrinters.choose(printers), pressIn('Print', 'Enter')])
  assert.deepEqual(choice, { printerName: 'voucher', copies: 1, pageRanges: undefined })

  const pdf = await emptyPage.pdf({ width: '230mm', height: '132mm' })
  const paper = { widthMm: 230, heightMm: 132 }
  await windowsPrinters.send({ printerName: 'voucher', pdf, paper, copies: 1 })
  // The file may appear only after `send` has ended, so the folder is looked at repeatedly.
  const sent = await eventually(() =>
    readdirSync(PRINTED_JOBS).find((name) => name.startsWith('d')),
  )
  // In points: 230 × 132 mm, rounded down.
  assert.match(readFileSync(join(PRINTED_JOBS, sent), 'latin1'), /^%%BoundingBox: 0 0 651 374$/m)
})
