/*
 * Checks that writeVerifiedOutputFiles passes on the writer's own error even when its cleanup
 * fails too.
 */
import assert from 'node:assert/strict'
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { test } from 'node:test'
import { openBusiness } from '../../../tests/support/business.ts'
import { writeVerifiedOutputFiles } from './reviewed-files.ts'

test('a draft that can’t be deleted does not hide why its writer failed', async () => {
  await using business = await openBusiness()
  const writing = writeVerifiedOutputFiles({
    async [join(business.root, '申报.xls')](draft) {
      // A directory in the draft's place makes the deletion fail, as rm without recursive refuses
      // directories.
      mkdirSync(draft)
      throw new Error('模板受保护')
    },
  })
  await assert.rejects(writing, { message: '模板受保护' })
})
