/*
 * Turns JSON text from a database column into an object; blank text gives {}, while malformed JSON
 * throws with the parse error as cause.
 */
import { isRecord } from '../../../shared/json.ts'
import { toTrimmedText } from '../../../shared/text.ts'

/** Damaged data is reported, never read as empty. */
export function parseStoredJsonObject(stored: unknown, label: string): Record<string, unknown> {
  let value: unknown
  try {
    value = JSON.parse(toTrimmedText(stored) || '{}')
  } catch (cause) {
    throw new Error(`${label}数据已损坏，无法读取；请核实数据后重试`, { cause })
  }
  // Valid JSON may still be an array, a number or null.
  if (!isRecord(value)) throw new Error(`${label}数据格式无效，应为对象；请核实数据后重试`)
  return value
}
