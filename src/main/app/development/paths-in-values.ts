import { parseJson } from '../../../shared/json.ts'

/** Calls `check` on every path within a value, also inside JSON texts. */
export function scanArgumentPaths(value: unknown, check: (path: string) => void, depth = 0) {
  if (depth > 40) throw new Error('开发数据路径校验超过允许的嵌套深度')
  if (typeof value === 'string') scanText(value.trim(), check, depth)
  else if (Array.isArray(value))
    for (const element of value) scanArgumentPaths(element, check, depth + 1)
  else if (value && typeof value === 'object' && !ArrayBuffer.isView(value))
    for (const [key, member] of Object.entries(value)) {
      scanArgumentPaths(key, check, depth + 1)
      scanArgumentPaths(member, check, depth + 1)
    }
}

function scanText(text: string, check: (path: string) => void, depth: number) {
  if (/(^|[\\/])\.\.([\\/]|$)/.test(text)) throw new Error('开发模式拒绝相对上级路径')
  if (/^([a-z]:|[\\/])/i.test(text)) check(text)
  else if (/^file:/i.test(text))
    throw new Error('开发模式不接受存储或传入 file URL，请使用独立目录中的本地路径')
  else if (/^[{["]/.test(text)) {
    const parsed = parseJson(text)
    if (parsed !== null) scanArgumentPaths(parsed, check, depth + 1)
  }
}
