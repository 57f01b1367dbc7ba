const REASONS: [reason: RegExp, explanation: string][] = [
  [/^no matching header row found$/, '没有找到工作表的表头，请核对列名'],
  [/^no worksheet matched \d+ header columns$/, '列名与所有工作表都不相符，请核对列名'],
  [
    /^closest worksheet (.+) matched (\d+) columns, below threshold$/,
    '只有 $2 列与最接近的“$1”相符，请核对列名',
  ],
  [/^header matched multiple worksheets: (.+)$/, '列名同时与几张工作表相符，无法确定导入哪一张'],
  [/^read failed: .*$/, '文件无法读取，没有导入'],
]

/** The core's first line says in English why a file belongs to no worksheet: one in Chinese follows. */
export function explainUnplacedFile(message: string): string {
  const explanation = explanationOf(message)
  return explanation ? message.replace(/$|\n/, (end) => `\n${explanation}${end}`) : message
}

/** For a list, where only the Chinese has room. */
export function summarizeUnplacedFile(message: string): string {
  return explanationOf(message) ?? message
}

function explanationOf(message: string): string | undefined {
  const [line] = message.split('\n')
  const known = REASONS.find(([reason]) => reason.test(line))
  return known && line.replace(...known)
}
