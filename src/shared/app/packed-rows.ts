/** A long list of like rows, with each key and each distinct value written once. */

type Cell = string | number | boolean | null
type Row = Record<string, Cell>

export interface PackedRows {
  /** Gives the keys of all rows. */
  first: Row
  values: Cell[]
  /**
   * Row after row, how far the place of each cell's value in `values` is from that of the cell above:
   * a small number, as rows resemble each other.
   */
  cells: number[]
}

const FEWEST_ROWS = 50

/** Nothing unless all rows have the same keys and hold only what JSON keeps as it is. */
export function packRows(rows: readonly unknown[]): PackedRows | undefined {
  const [first] = rows
  if (rows.length < FEWEST_ROWS || !isPlainObject(first)) return undefined
  const keys = Object.keys(first)
  const places = new Map<Cell, number>()
  const above = keys.map(() => 0)
  const cells: number[] = []
  for (const row of rows) {
    if (!isPlainObject(row)) return undefined
    let column = 0
    for (const key in row) {
      const value = row[key]
      if (key !== keys[column] || !isCell(value)) return undefined
      let place = places.get(value)
      if (place === undefined) {
        place = places.size
        places.set(value, place)
      }
      cells.push(place - above[column])
      above[column++] = place
    }
    if (column < keys.length) return undefined
  }
  return cells.length ? { first: first as Row, values: [...places.keys()], cells } : undefined
}

export function unpackRows({ first, values, cells }: PackedRows): Row[] {
  const keys = Object.keys(first)
  // Rows without keys would never use up the cells.
  if (!keys.length) throw new Error('收到的内容已损坏，无法读取')
  const places = keys.map(() => 0)
  const rows: Row[] = []
  for (let next = 0; next < cells.length; ) {
    // A copy has its keys already, and is filled much faster than an empty object.
    const row = { ...first }
    for (let column = 0; column < keys.length; column++) {
      places[column] += cells[next++]
      row[keys[column]] = values[places[column]]
    }
    rows.push(row)
  }
  return rows
}

/** The database's rows have no prototype. */
function isPlainObject(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false
  const prototype = Object.getPrototypeOf(value)
  return prototype === Object.prototype || prototype === null
}

function isCell(value: unknown): value is Cell {
  return (
    typeof value === 'string' ||
    typeof value === 'boolean' ||
    value === null ||
    Number.isFinite(value)
  )
}
