import { randomInt } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import path from 'node:path'
import { hashSecret, matchesSecret } from '../../../shared/app/secrets.ts'
import { shell } from '../environment.ts'
import { replaceFile } from '../files.ts'
import { appInstance } from '../instance/index.ts'

/** The secrets of this installation. The program carries none, and the file only salted hashes. */
interface AccessSettings {
  loginPassword?: string
  diagnosticsCode?: string
}

let settings: AccessSettings = {}

/** Also takes over the secrets that were given for this start. */
export async function loadAccessSettings() {
  settings = await readSettings()
  const password = takeFromEnvironment('PAYROLL_LOGIN_PASSWORD')
  save({
    loginPassword: await hashUnlessKnown(password, settings.loginPassword),
    diagnosticsCode: await hashUnlessKnown(givenDiagnosticsCode(), settings.diagnosticsCode),
  })
}

/** Salted hash of the password that the built-in users share; the first start makes one. */
export async function loginPasswordHash(): Promise<string> {
  const loginPassword = settings.loginPassword ?? (await introduceRandomPassword())
  save({ ...settings, loginPassword })
  return loginPassword
}

/** Salted hash of the code that opens diagnostics mode; without one it stays closed. */
export function diagnosticsCodeHash(): string | undefined {
  return settings.diagnosticsCode
}

function givenDiagnosticsCode(): string | undefined {
  const code = takeFromEnvironment('PAYROLL_DIAGNOSTICS_CODE')
  if (!code || /^[a-z]{3}\d{6}$/.test(code)) return code
  console.warn('诊断口令没有更改：它应为三个小写字母加六位数字')
}

/** Removed at once, so that no process started from here inherits it. */
export function takeFromEnvironment(name: string): string | undefined {
  const value = process.env[name]
  delete process.env[name]
  return value
}

/** The same secret keeps its hash: remembered logins are tied to it. */
async function hashUnlessKnown(secret?: string, hash?: string) {
  if (!secret || (hash && (await matchesSecret(secret, hash)))) return hash
  return hashSecret(secret)
}

/** Stored only after it was shown: a start that ends in between simply makes another one. */
async function introduceRandomPassword(): Promise<string> {
  const password = String(randomInt(1_000_000)).padStart(6, '0')
  const [terminal, command] =
    process.platform === 'win32'
      ? ['PowerShell', "$env:PAYROLL_LOGIN_PASSWORD='新密码'; .\\启动.cmd"]
      : ['终端', "PAYROLL_LOGIN_PASSWORD='新密码' npm start"]
  const message = `本机的登录密码是 ${password}`
  const detail = `用户 admin、payroll、reimbursement、viewer 都用它登录。请现在记下，以后不再显示。

要换成别的密码，或者忘记了密码：退出程序，在程序所在的文件夹里打开${terminal}，用下面的命令启动一次。
${command}`
  const box = { type: 'info', title: '请记下登录密码', message, detail, isPrinted: true } as const
  await shell().showMessageBox({ ...box, buttons: ['已记下'] })
  return hashSecret(password)
}

function save(changed: AccessSettings) {
  const text = JSON.stringify(changed)
  if (text !== JSON.stringify(settings)) replaceFile(settingsFile(), text)
  settings = changed
}

async function readSettings(): Promise<AccessSettings> {
  try {
    const { loginPassword, diagnosticsCode } = JSON.parse(await readFile(settingsFile(), 'utf8'))
    return { loginPassword, diagnosticsCode }
  } catch {
    return {}
  }
}

function settingsFile(): string {
  return path.join(appInstance().userDataRoot, 'access.json')
}
