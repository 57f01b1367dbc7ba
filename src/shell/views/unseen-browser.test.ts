import assert from 'node:assert/strict'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { test } from 'node:test'
import { openUnseenBrowser } from './unseen-browser.ts'

test('a profile forgets its earlier downloads', async (t) => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'))
  t.after(() => rmSync(profile, { recursive: true, force: true, maxRetries: 5 }))
  const history = join(profile, 'Default', 'History')
  async function visit(downloads: number) {
    const context = await openUnseenBrowser(profile, 1)
    const page = await context.newPage()
    for (let count = 0; count < downloads; count++) {
      await page.setContent('<a download="工资.txt" href="data:,x">工资</a>')
      const [download] = await Promise.all([page.waitForEvent('download'), page.click('a')])
      await download.path()
    }
    await context.browser()?.close()
  }
  function remembered() {
    using database = new DatabaseSync(history)
    return database.prepare('SELECT count(*) AS count FROM downloads').get()?.count
  }

  await visit(1)
  assert.equal(remembered(), 1)
  await visit(0)
  assert.equal(remembered(), 0)
})
