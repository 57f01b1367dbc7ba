import { execFile } from 'node:child_process'
import { mkdirSync } from 'node:fs'
import path from 'node:path'
import {
  type AutomationHelperResult,
  type AutomationHelperStatus,
  normalizeAutomationHelperResult,
} from '../../shared/portal/automation-helper.ts'
import { messageOf } from '../../shared/text.ts'
import { shell } from '../app/environment.ts'
import { isFile } from '../app/files.ts'
import { automationDebugFolder } from '../app/instance/index.ts'

const HELPER_NAME = 'qinghe-automation-helper.exe'
const LONGEST_RUN_MS = 30_000
const MOST_OUTPUT_BYTES = 50 * 1024 * 1024
const CORE_FOLDER = path.join(import.meta.dirname, '..')

export function getAutomationHelperStatus(): AutomationHelperStatus {
  const helperPath = findHelper()
  const debugRoot = automationDebugFolder()
  if (helperPath) return { available: true, helperPath, debugRoot, message: '采集助手已就绪' }
  const folder = path.join(shell().folders.resources, 'native')
  const message = shell().isPackaged
    ? `未找到采集助手。它不随安装包分发，需要时把 ${HELPER_NAME} 拷到 ${folder} 下即可。`
    : `未找到 ${HELPER_NAME}，请先构建采集助手，再放进项目的 native 文件夹。`
  return { available: false, debugRoot, message }
}

export async function collectIntegrationLoginKey(): Promise<AutomationHelperResult> {
  try {
    const folder = createDebugFolder()
    const helper = findHelper()
    if (!helper)
      return failure(
        'helper-missing',
        '未找到一体化登录 Key 采集助手',
        `未找到 ${HELPER_NAME}，请重新构建或重新安装程序`,
      )
    const output = await runHelper(helper, folder)
    if (!output.includes('{')) throw new Error('采集助手没有返回 JSON')
    const result = normalizeAutomationHelperResult(JSON.parse(output.slice(output.indexOf('{'))))
    if (result.captureDir) mkdirSync(result.captureDir, { recursive: true })
    if (result.diagnosticZipPath)
      mkdirSync(path.dirname(result.diagnosticZipPath), { recursive: true })
    return result
  } catch (error) {
    return failure('helper-run', messageOf(error))
  }
}

export function openAutomationDebugFolder(): Promise<string> {
  return shell().openPath(createDebugFolder())
}

function findHelper(): string | undefined {
  const { isPackaged, executablePath, folders } = shell()
  const installed = isPackaged ? [path.dirname(executablePath), folders.resources] : []
  const places = [...installed, path.join(CORE_FOLDER, '..'), path.join(CORE_FOLDER, '../..')]
  return [
    process.env.PAYROLL_AUTOMATION_HELPER?.trim(),
    ...places.map((place) => path.join(place, 'native', HELPER_NAME)),
  ].find((file) => file && isFile(file))
}

/** Whatever it has printed counts, also after a failure or when its time was up. */
function runHelper(helper: string, folder: string): Promise<string> {
  const values = ['collect', '--timeout', '20', '--scenario', 'xinchou-login-key', '--out', folder]
  const limits = {
    timeout: LONGEST_RUN_MS,
    maxBuffer: MOST_OUTPUT_BYTES,
    killSignal: 'SIGKILL',
  } as const
  return new Promise((resolve, reject) => {
    execFile(helper, values, { ...limits, windowsHide: true }, (error, output) => {
      if (!error || output.trim()) return resolve(output)
      reject(
        error.killed
          ? new Error(`采集助手 ${LONGEST_RUN_MS / 1000} 秒内没有结束，已被终止`)
          : error,
      )
    })
  })
}

function createDebugFolder(): string {
  const folder = automationDebugFolder()
  mkdirSync(folder, { recursive: true })
  return folder
}

function failure(phase: string, reason: string, error = reason): AutomationHelperResult {
  return { ok: false, phase, reason, warnings: [], errors: [error] }
}
