/**
 * Holds the sync to its promise that no edit is overwritten by someone who had not seen it. It knows
 * nothing of revisions: it only writes down every version that each PC has held or been shown.
 */

import assert from 'node:assert/strict'
import { syncCanonicalJson } from '../../../src/shared/sync/canonical-json.ts'
import type { TestCore } from '../core.ts'
import { contentOf } from '../two-pcs.ts'

type Stored = Record<string, unknown>

const WATCHED_TABLES = ['在职工资', 'bank_account', 'invoice']
const GONE = 'gone'

export class Witness {
  /** By PC and record, the oldest first. */
  readonly #versions = new Map<TestCore, Map<string, string[]>>()

  /** After a deed of this PC's user. */
  async noteEdits(pc: TestCore) {
    for (const [record, , after] of await this.#changesOn(pc)) this.#seen(pc, record).push(after)
  }

  /** After a run: whatever it replaced, the other PC must have seen before it wrote the new. */
  async checkReceived(pc: TestCore, peer: TestCore) {
    for (const [record, before, after] of await this.#changesOn(pc)) {
      const seenByPeer = this.#seen(peer, record)
      const seenAt = seenByPeer.indexOf(before)
      assert.ok(
        seenAt >= 0 && seenAt < seenByPeer.lastIndexOf(after),
        `${record} was overwritten unseen:\n${before}\n${after}`,
      )
      this.#seen(pc, record).push(after)
    }
  }

  /** Before a decision: the user has the other PC's version in front of them. */
  async noteShown(pc: TestCore, conflictId: number) {
    const [{ json }] = await pc.sql(
      'SELECT incoming_payload_json AS json FROM sync_conflicts WHERE id = ?',
      conflictId,
    )
    const { tableName, syncUid, payload } = JSON.parse(json)
    const month = payload?.historyMonth
    if (!month && !WATCHED_TABLES.includes(tableName)) return
    const seen = this.#seen(pc, month ? monthName(month.key) : `${tableName} ${syncUid}`)
    const shown = month ? monthVersion(month.records) : recordVersion(tableName, payload?.values)
    seen.push(shown, seen.at(-1) as string)
  }

  async #changesOn(pc: TestCore): Promise<[record: string, before: string, after: string][]> {
    const held = await readVersions(pc)
    const records = new Set([...held.keys(), ...(this.#versions.get(pc)?.keys() ?? [])])
    return [...records].flatMap((record) => {
      const [before = GONE, after = GONE] = [this.#seen(pc, record).at(-1), held.get(record)]
      return before === after ? [] : [[record, before, after]]
    })
  }

  #seen(pc: TestCore, record: string): string[] {
    return this.#versions.getOrInsert(pc, new Map()).getOrInsert(record, [GONE])
  }
}

async function readVersions(pc: TestCore): Promise<Map<string, string>> {
  const versions = new Map<string, string>()
  for (const table of WATCHED_TABLES)
    for (const row of await pc.sql(`SELECT * FROM "${table}"`))
      versions.set(`${table} ${row.sync_uid}`, recordVersion(table, row))
  const history = await pc.sql(`
    SELECT year, month, values_json
    FROM history_salary_records JOIN history_salary_periods AS period ON period.id = period_id`)
  for (const [name, records] of Map.groupBy(history, monthName))
    versions.set(name, monthVersion(records))
  return versions
}

function recordVersion(table: string, row: Stored | undefined): string {
  return row ? syncCanonicalJson(contentOf(table, row)) : GONE
}

function monthName({ year, month }: Stored): string {
  return `month ${year}-${month}`
}

function monthVersion(records: readonly Stored[]): string {
  return String(records.map(({ values_json }) => values_json).sort()) || GONE
}
