/**
 * The objects of Windows, called through the table of methods that each begins with. This process
 * ends after one request, so nothing is released.
 */

import koffi from 'koffi'

const ole = koffi.load('ole32.dll')
const initialize = ole.func('int CoInitializeEx(void *, uint32)')
const createInstance = ole.func(
  'int CoCreateInstance(void *, void *, uint32, void *, _Out_ void **)',
)

const ONE_THREAD_WITHOUT_DDE = 0x2 | 0x4
const IN_THIS_PROCESS = 0x1
const POINTER_SIZE = 8
const CANCELLED = 0x800704c7 | 0

type ComObject = bigint

initialize(null, ONE_THREAD_WITHOUT_DDE)

/** `ids` are those of its class and of the interface through which it is called. */
export function createObject(ids: readonly [string, string]): ComObject {
  const [classId, interfaceId] = ids.map(guid)
  return received((object) =>
    succeeded(createInstance(classId, null, IN_THIS_PROCESS, interfaceId, object)),
  )
}

/**
 * The method at this place of an object's table, with the types of what it takes. It answers false
 * when the user has cancelled; every other failure is thrown.
 */
export function comMethod(position: number, ...types: string[]) {
  const method = koffi.proto('int', ['void *', ...types])
  return (object: ComObject, ...values: unknown[]): boolean => {
    const methods = koffi.decode(object, 'void *')
    const address = koffi.decode(methods, position * POINTER_SIZE, 'void *')
    return succeeded(koffi.call(address, method, object, ...values))
  }
}

/** What a call hands out through its last parameter. */
export function received<Value = ComObject>(call: (place: unknown[]) => void): Value {
  const place: unknown[] = [null]
  call(place)
  return place[0] as Value
}

/** `d57c7288-d4ad-…` as Windows keeps it: the first three numbers with their lowest byte first. */
export function guid(text: string): Buffer {
  const bytes = Buffer.from(text.replaceAll('-', ''), 'hex')
  bytes.subarray(0, 4).reverse()
  bytes.subarray(4, 6).reverse()
  bytes.subarray(6, 8).reverse()
  return bytes
}

function succeeded(result: number): boolean {
  if (result >= 0) return true
  if (result === CANCELLED) return false
  const code = (result >>> 0).toString(16)
  throw new Error(`Windows 没有完成这一步（系统错误 0x${code}），请重试`)
}
