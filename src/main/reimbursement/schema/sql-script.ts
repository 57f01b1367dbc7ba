import { type Connection, columnNamesOf } from '../../app/database/index.ts'

/** Comments and quoted texts, in which nothing counts; the words that nest; the semicolon. */
const TOKEN = /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)|'[^']*'?|"[^"]*"?|\b(?:BEGIN|CASE|END)\b|;/gi
const COLUMN_ADDITION = /^ALTER\s+TABLE\s+(\S+)\s+ADD\s+COLUMN\s+([^\s(]+)/i

/** Leaves out the addition of a column that some installations have already. */
export function applyMigrationScript(db: Connection, script: string) {
  for (const statement of splitSqlStatements(script))
    if (!isExistingColumnAddition(db, statement)) db.exec(`${statement}\n;`)
}

/** The body of a trigger stays whole, and comments stay with their statement. */
export function splitSqlStatements(script: string): string[] {
  const statements: string[] = []
  let start = 0
  let depth = 0
  for (const { 0: token, index } of script.matchAll(TOKEN)) {
    const word = token.toUpperCase()
    if (word === 'BEGIN' || word === 'CASE') depth += 1
    if (word === 'END') depth = Math.max(0, depth - 1)
    if (word !== ';' || depth > 0) continue
    statements.push(script.slice(start, index))
    start = index + 1
  }
  return [...statements, script.slice(start)].map((statement) => statement.trim()).filter(Boolean)
}

function isExistingColumnAddition(db: Connection, statement: string): boolean {
  const [, table, column] = COLUMN_ADDITION.exec(statement.replace(/--.*/g, '').trim()) ?? []
  if (!table) return false
  return columnNamesOf(db, unquoteSqlIdentifier(table)).has(unquoteSqlIdentifier(column))
}

function unquoteSqlIdentifier(token: string): string {
  return /^(["'`]).*\1$|^\[.*\]$/.test(token) ? token.slice(1, -1) : token
}
