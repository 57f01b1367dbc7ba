/** Every worksheet, table and column name goes through here on its way into SQL. */
export function quoteIdentifier(name: string): string {
  return `"${name.replaceAll('"', '""')}"`
}
