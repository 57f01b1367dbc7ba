import type {
  RecordChange,
  RecordIdentity,
  RecordPayload,
  StoredValues,
} from '../../../shared/sync/changes.ts'
import type { ContestedRecord } from '../../../shared/sync/packages.ts'
import type { Connection } from '../../app/database/index.ts'
import { refreshPersonnelStatusesIn } from '../../worksheets/identity/index.ts'
import { withoutCapture } from '../capture/triggers.ts'
import { PayrollRunSyncInvalidator } from './invalidator.ts'
import {
  deleteRecordBySyncUid,
  listDependentRecords,
  RecordBlockedError,
  type RecordTable,
  type RecordTables,
  updateRecord,
  upsertIncomingRecord,
} from './records.ts'

/** Why a change cannot be written yet; nothing for a deletion on which other records still hang. */
type Obstacles = Map<RecordChange, RecordBlockedError | undefined>

/** Writes the other PC's changes of one package or one decision, with capture suppressed. */
export class RecordWriter {
  readonly tables: RecordTables
  readonly #db: Connection
  readonly #invalidator: PayrollRunSyncInvalidator

  constructor(db: Connection, tables: RecordTables) {
    this.tables = tables
    this.#db = db
    this.#invalidator = new PayrollRunSyncInvalidator(db)
  }

  write(change: RecordChange) {
    const table = this.tables.get(change.tableName) as RecordTable
    this.#invalidator.watch(change, () => {
      if (change.operation === 'delete') deleteRecordBySyncUid(this.#db, change)
      else upsertIncomingRecord(this.#db, table, change.syncUid, change.payload as RecordPayload)
    })
  }

  /** Adds to a record that is kept what a decision takes from the other version. */
  amend(record: RecordIdentity, values: StoredValues) {
    if (!Object.keys(values).length) return
    this.#invalidator.watch(record, () => updateRecord(this.#db, record, values))
  }

  /**
   * Fails when a record still collides after all the others. Answers the deletions that it left
   * undone, because they would take along records which the other PC has not deleted.
   */
  writeAll(changes: readonly RecordChange[]): Set<RecordChange> {
    const waiting = this.#writeWhileAnyGoes(changes)
    this.#vacateKeys(waiting)
    const obstacles = this.#writeWhileAnyGoes([...waiting.keys()])
    const failure = [...obstacles.values()].find(Boolean)
    if (failure) throw failure
    return new Set(obstacles.keys())
  }

  /** Brings up to date what is worked out from the written records. */
  finish(contested?: readonly ContestedRecord[]) {
    withoutCapture(this.#db, () => this.#invalidator.flush(contested))
    if (this.#invalidator.hasTouchedSalaries) refreshPersonnelStatusesIn(this.#db)
  }

  /** Folding a record's changes into one may have put it ahead of the change that frees its key. */
  #writeWhileAnyGoes(changes: readonly RecordChange[]): Obstacles {
    for (let waiting = changes; ; ) {
      const obstacles = this.#tryEach(waiting)
      if (obstacles.size === waiting.length) return obstacles
      waiting = [...obstacles.keys()]
    }
  }

  #tryEach(changes: readonly RecordChange[]): Obstacles {
    const obstacles: Obstacles = new Map()
    for (const change of changes)
      try {
        const isHeld =
          change.operation === 'delete' &&
          listDependentRecords(this.#db, this.tables, change).length
        if (isHeld) obstacles.set(change, undefined)
        else this.write(change)
      } catch (error) {
        if (!(error instanceof RecordBlockedError)) throw error
        obstacles.set(change, error)
      }
    return obstacles
  }

  /** Records that have swapped their keys wait for each other, until they let go of the old ones. */
  #vacateKeys(obstacles: Obstacles) {
    for (const [change, error] of obstacles) {
      const columns = error?.keyColumns.filter((it) => change.payload?.values[it] !== undefined)
      const interim = Object.fromEntries((columns ?? []).map((column) => [column, change.syncUid]))
      updateRecord(this.#db, change, interim)
    }
  }
}
