import { createHash } from 'node:crypto'
import { connect, createServer, type Server } from 'node:net'

export interface InstanceLock {
  release(): void
}

/**
 * One process per folder, whichever of the PC's users started it: they share the data. The lock is a
 * named pipe, on Linux a socket without a file: both vanish with their process, so a crash leaves no
 * lock behind, and neither is a port.
 * Answers nothing when another process holds the lock; that one's `onSecondInstance` is called.
 */
export async function lockInstance(
  folder: string,
  onSecondInstance: () => void,
): Promise<InstanceLock | undefined> {
  const address = lockAddress(folder)
  const server = createServer((visitor) => {
    visitor.on('error', () => {}).end()
    onSecondInstance()
  })
  if (await listen(server, address)) return { release: () => server.close() }
  await knock(address)
  return undefined
}

function lockAddress(folder: string) {
  const key = createHash('sha256').update(folder.toLowerCase()).digest('hex').slice(0, 32)
  const name = `qinghe-payroll-${key}`
  return process.platform === 'win32' ? `\\\\.\\pipe\\${name}` : `\0${name}`
}

function listen(server: Server, address: string) {
  return new Promise<boolean>((resolve, reject) => {
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
    )
    server.listen(address, () => resolve(true))
    server.unref()
  })
}

function knock(address: string) {
  return new Promise<void>((resolve) => {
    connect(address)
      .on('close', () => resolve())
      .on('error', () => {})
      .resume()
  })
}
