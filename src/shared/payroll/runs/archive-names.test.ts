/*
 * Turns source names into archive names, then checks that each is recognised again from its
 * source.
 */
import assert from 'node:assert/strict'
import { test } from 'node:test'
import { archiveFileName, matchesArchiveFileName } from './archive-names.ts'

const cases: [source: string, archived: string][] = [
  ['工资报账_2024年3月.xlsx', '工资表_20240405_2024年3月.xlsx'],
  ['-工资报账月结-三月__定稿.xlsx', '工资表_20240405_三月_定稿.xlsx'],
  ['工资报账.xls', '工资表_20240405_文件.xls'],
  ['20240401_080910_19_c06be161107b_三月.xlsx', '工资表_20240405_三月.xlsx'],
]
for (const [source, archived] of cases)
  test(`${source} is archived as ${archived} and found again`, () => {
    assert.equal(archiveFileName('工资表', '20240405', source), archived)
    assert.ok(matchesArchiveFileName(archived, '工资表', source))
    // A copy whose name was taken gets a number before the extension; .xlsx becomes _2.xlsx here
    // too.
    assert.ok(matchesArchiveFileName(archived.replace('.xls', '_2.xls'), '工资表', source))
    // The label has to open the name.
    assert.ok(!matchesArchiveFileName(`原始${archived}`, '工资表', source))
  })
