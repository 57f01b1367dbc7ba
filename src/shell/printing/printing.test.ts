/*
 * Runs printing with scripted printers in place of the system's, so that each job sent lands in
 * `jobs` and its PDF can be read back for text and size. The tests share one `printing`, one
 * folder and one page file, and so count on running one after another. One of them closes the
 * browser midway, which the tests after it must survive.
 */
import assert from 'node:assert/strict'
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { after, test } from 'node:test'
import { readPdfPages, scriptedPrinters, TEST_PRINTERS } from '../../../tests/support/printers.ts'
import { cleanFontList, parseFontLines, querySystemChineseFonts } from './fonts.ts'
import { createPrinting } from './printing.ts'
import type { PrinterJob } from './types.ts'

const folder = mkdtempSync(join(tmpdir(), 'printing-'))
const jobs: PrinterJob[] = []
const cancel = () => undefined
const printing = createPrinting(
  scriptedPrinters(TEST_PRINTERS, cancel, (job) => jobs.push(job)),
  () => undefined,
)
// The browser ends before the folder goes, so no open page still uses a file in it.
after(async () => {
  await printing.close()
  rmSync(folder, { recursive: true })
})

/**
 * Each call overwrites the same `page.html`, so an earlier page can't be loaded again from disk.
 * Scripts stay off unless a test asks for them.
 */
function open(html: string, allowsScripts = false) {
  const file = join(folder, 'page.html')
  writeFileSync(file, `<!DOCTYPE html>${html}`)
  return printing.openHiddenPage(file, { allowsScripts })
}

test('the chosen pages go to the named printer on the paper of the form, and nowhere else', async () => {
  const page = await open(
    '<style>@page{size:230mm 132mm;margin:0}p+p{break-before:page}</style><p>A<p>B<p>C',
  )
  // Pages count from 0: the default range 1 to 1 is the second page, "B", and 3 lies beyond the
  // last of three pages.
  const print = (printerName: string, from = 1) =>
    page.print({ printerName, pageRanges: [{ from, to: from }] })
  assert.deepEqual(await print(' 凭证打印机 '), { status: 'done' })
  // An empty name leads to the choice of a printer, where `cancel` answers nothing.
  assert.deepEqual(await print(''), { status: 'cancelled' })
  assert.match(JSON.stringify(await print('旧打印机')), /找不到打印机“旧打印机”/)
  assert.match(JSON.stringify(await print('凭证打印机', 3)), /页码超出/)

  // Four calls but one job: neither the cancelled call nor the two failed ones may reach a
  // printer.
  assert.deepEqual(
    jobs.map(({ printerName, paper }) => [printerName, paper]),
    [['凭证打印机', { widthMm: 230, heightMm: 132 }]],
  )
  const [sheet, ...others] = await readPdfPages(jobs[0].pdf)
  assert.deepEqual([sheet.text, others], ['B', []])
  assert.ok(Math.abs(sheet.widthMm - 230) < 0.2 && Math.abs(sheet.heightMm - 132) < 0.2)
  assert.equal(await printing.countPdfPages(await page.renderPdf()), 3)
})

test('what sticks out of the paper does not shrink the page', async () => {
  // Shrunk to fit, its 150 mm would go onto one sheet.
  const page = await open(
    '<style>@page{size:230mm 132mm;margin:0}</style><div style="width:330mm;height:150mm">A</div>',
  )
  // At true size, 150 mm fills a sheet of 132 mm and leaves 18 mm for a second. Scaled by 230/330
  // it would be about 105 mm high.
  assert.equal(await printing.countPdfPages(await page.renderPdf()), 2)
})

test('a hidden page opens no window, follows no link and reaches no server', async () => {
  let visits = 0
  await using server = createServer((_request, response) => response.end(`${++visits}`))
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`
  const page = await open(`<title>here</title><img src="${address}"><a href="${address}">`, true)
  const title = await page.run(`(async () => {
    open('${address}')
    document.links[0].click()
    await fetch('${address}').catch(() => {})
    return document.title
  })()`)
  // The title is read again to show that the click left the page in place; `visits` is read last,
  // after all attempts.
  assert.deepEqual([title, await page.run('document.title'), visits], ['here', 'here', 0])
})

test('when the browser is gone, its job fails and the next one works', async () => {
  const page = await open('<p>A')
  await printing.close()
  await assert.rejects(page.renderPdf(), /请重试/)
  await page.close()
  // Scripts are off here, so "C" is never written.
  const next = await open('<p>B<script>document.write("C")</script>')
  assert.equal((await readPdfPages(await next.renderPdf()))[0].text, 'B')
})

test('fonts are listed once each, under their Chinese names', async () => {
  // Holds a blank line, a space after a comma, and a second SimSun in other letters without a
  // Chinese name.
  const lines = 'SimSun, 宋体\n\nKaiTi,楷体\nsimsun\n'
  assert.deepEqual(cleanFontList(parseFontLines(lines)), [
    { family: 'KaiTi', displayName: '楷体' },
    { family: 'SimSun', displayName: '宋体' },
  ])
  const damaged = ['\u0007', ' '].map((family) => ({ family, displayName: '坏字体' }))
  const whole = { family: 'KaiTi', displayName: '楷体' }
  assert.deepEqual(cleanFontList([...damaged, whole]), [whole])
  // A missing field rejects the whole list, whereas a blank or unprintable family only drops its
  // entry.
  assert.throws(() => cleanFontList([{ family: 'KaiTi' }]), /格式无效/)
  await assert.rejects(querySystemChineseFonts('darwin'), /暂不支持/)
})
