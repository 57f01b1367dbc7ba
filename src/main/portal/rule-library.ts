/** Only the two libraries are stored, each as a setting; the document around them is made anew. */

import { readFile } from 'node:fs/promises'
import path from 'node:path'
import {
  defaultUnifiedRuleLibrary,
  isUnifiedRuleLibrary,
  normalizeUnifiedRuleLibrary,
  type RuleLibraryFileResult,
  ruleLibraryFileName,
  type UnifiedRuleLibrary,
} from '../../shared/portal/rules/library.ts'
import { now } from '../app/clock.ts'
import { getDatabase, transact } from '../app/database/index.ts'
import { guardDevIsolatedPath } from '../app/development/index.ts'
import { shell } from '../app/environment.ts'
import { replaceFile } from '../app/files.ts'
import { readJsonSetting, writeJsonSetting } from '../app/settings/index.ts'

const CHECK_RULES_KEY = 'voucher-check-rules'
const GENERATION_RULES_KEY = 'auto-voucher-generate-rules'
const filters = [{ name: 'JSON', extensions: ['json'] }]
const CANCELED = { ok: false, canceled: true, reason: '用户取消' } as const

export async function loadUnifiedRuleLibrary(): Promise<UnifiedRuleLibrary> {
  const db = await getDatabase()
  const stored = {
    voucherCheckRules: readJsonSetting(db, CHECK_RULES_KEY),
    autoVoucherGenerateRules: readJsonSetting(db, GENERATION_RULES_KEY),
  }
  return normalizeUnifiedRuleLibrary(stored, now())
}

export async function loadVoucherCheckRules() {
  return (await loadUnifiedRuleLibrary()).voucherCheckRules
}

export async function loadAutoVoucherGenerateRules() {
  return (await loadUnifiedRuleLibrary()).autoVoucherGenerateRules
}

export async function saveUnifiedRuleLibrary(document: unknown): Promise<UnifiedRuleLibrary> {
  const library = normalizeUnifiedRuleLibrary(document, now())
  const { voucherCheckRules, autoVoucherGenerateRules } = library
  const updatedAt = now().toISOString()
  for (const part of [library, voucherCheckRules, autoVoucherGenerateRules])
    part.updatedAt = updatedAt
  await transact((db) => {
    writeJsonSetting(db, CHECK_RULES_KEY, voucherCheckRules)
    writeJsonSetting(db, GENERATION_RULES_KEY, autoVoucherGenerateRules)
  })
  return library
}

export function resetUnifiedRuleLibrary(): Promise<UnifiedRuleLibrary> {
  return saveUnifiedRuleLibrary(defaultUnifiedRuleLibrary(now()))
}

export async function exportRuleLibraryToFile(): Promise<RuleLibraryFileResult> {
  const library = await loadUnifiedRuleLibrary()
  const defaultPath = ruleLibraryFileName(now())
  const filePath = await shell().showSaveDialog({ title: '导出规则库', defaultPath, filters })
  if (!filePath) return CANCELED
  replaceFile(guardDevIsolatedPath(filePath), `${JSON.stringify(library, undefined, 2)}\n`)
  return { ok: true, filePath, library }
}

export async function importRuleLibraryFromFile(): Promise<RuleLibraryFileResult> {
  const [filePath] = await shell().showOpenDialog({ title: '导入规则库', filters })
  if (!filePath) return CANCELED
  const document = await readJsonFile(guardDevIsolatedPath(filePath))
  if (!isUnifiedRuleLibrary(document))
    return { ok: false, reason: '文件不是统一规则库，未覆盖任何规则' }
  return { ok: true, filePath, library: await saveUnifiedRuleLibrary(document) }
}

async function readJsonFile(file: string): Promise<unknown> {
  try {
    // The decoder drops a byte order mark, which Windows editors like to add.
    return JSON.parse(new TextDecoder().decode(await readFile(file)))
  } catch (cause) {
    const fault = cause instanceof SyntaxError ? '不是有效的 JSON 文件' : '无法读取'
    const advice = '请选择由“导出”得到的规则库文件'
    throw new Error(`“${path.basename(file)}”${fault}，未改动任何规则。${advice}`, { cause })
  }
}
